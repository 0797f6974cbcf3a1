/** Ignores the errors of a page's listener, so that all other listeners still get the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // The error is the page's own fault.
    }
  };
}

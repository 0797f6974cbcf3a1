/** Wraps a page's event listener and ignores its errors, so that all other listeners still get the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // Ignores the error, so that the page's other listeners still get the event.
    }
  };
}

/** Wraps a page's event listener and ignores its errors, so that all other listeners still get the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // The error comes from the page's own script, and the app can't do anything about it.
    }
  };
}

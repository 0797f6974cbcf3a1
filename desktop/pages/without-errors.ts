/** Wraps a page's event listener and ignores its errors, so that all other listeners still get the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // An error in a page's event listener comes from the page itself, and the app can't do anything about it.
    }
  };
}

/** Keeps an error in one of a page's listeners from the other listeners, which still get the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // The other listeners still get the event.
    }
  };
}

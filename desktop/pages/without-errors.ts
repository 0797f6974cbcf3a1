/** If a page's listener fails, the page's other listeners still get the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // The page's other listeners go on.
    }
  };
}

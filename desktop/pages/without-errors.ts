/** Drops a listener's errors: they are the page's own fault and must cost no other listener the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // See above.
    }
  };
}

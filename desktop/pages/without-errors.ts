/** A page's listener whose errors end with it: they are the page's own fault and cost nobody else the event. */
export function withoutErrors(listener: (payload: unknown) => void): (payload: unknown) => void {
  return (payload) => {
    try {
      listener(payload);
    } catch {
      // See above.
    }
  };
}

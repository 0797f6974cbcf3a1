/** Keeps what this PC has just changed from being undone by an answer of the service that is older than the change. */

export type FreshChanges = ReturnType<typeof createFreshChanges>;

export function createFreshChanges() {
  const untold = new Map<string, number>();
  const toldAt = new Map<string, number>();
  return {
    /** `telling` settles once the service knows of the change, or never will. */
    note(what: string, telling: Promise<unknown>): void {
      untold.set(what, (untold.get(what) ?? 0) + 1);
      const end = () => {
        untold.set(what, (untold.get(what) ?? 1) - 1);
        toldAt.set(what, performance.now());
      };
      telling.then(end, end);
    },
    /** The service was asked after it had heard of all changes. */
    isKnownSince: (what: string, askedAt: number) =>
      !untold.get(what) && askedAt >= (toldAt.get(what) ?? Number.NEGATIVE_INFINITY),
  };
}

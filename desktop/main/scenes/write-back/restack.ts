/** Gives sources another place in the stack by changing as few of them as possible. */

export interface Stacked {
  readonly id: string;
  /** None for a source that has yet to get its place. */
  readonly z: number | undefined;
}

/**
 * The heights that have to change for the sources to lie in this order, from the bottom up. Where two are equally high,
 * the one that the scene lists first lies below, and `listed` tells that order.
 */
export function restack(wanted: readonly Stacked[], listed: readonly string[]): ReadonlyMap<string, number> {
  const isBelow = (a: Stacked, b: Stacked) =>
    a.z !== undefined &&
    b.z !== undefined &&
    (a.z < b.z || (a.z === b.z && listed.indexOf(a.id) < listed.indexOf(b.id)));
  const kept = longestRun(wanted, isBelow);
  const changes = new Map<string, number>();
  for (let start = 0; start < wanted.length; start++) {
    if (kept.has(start)) continue;
    let end = start;
    while (end < wanted.length && !kept.has(end)) end++;
    const below = wanted[start - 1]?.z;
    const above = wanted[end]?.z;
    // Equally high neighbours leave no room between them.
    if (below !== undefined && below === above) return new Map(wanted.map(({ id }, index) => [id, index]));
    const count = end - start;
    for (let step = 1; step <= count; step++) {
      const source = wanted[start + step - 1];
      if (source) changes.set(source.id, between(below, above, step, count));
    }
    start = end;
  }
  return changes;
}

/** Whole numbers where they fit. */
function between(below: number | undefined, above: number | undefined, step: number, count: number): number {
  if (below === undefined) return (above ?? count) - count + step - 1;
  if (above === undefined || Math.floor(below) + count < above) return Math.floor(below) + step;
  return below + ((above - below) * step) / (count + 1);
}

/** The indexes of the longest run in which each member lies below the next one, whatever stands between them. */
function longestRun(stack: readonly Stacked[], isBelow: (a: Stacked, b: Stacked) => boolean): ReadonlySet<number> {
  const runs: number[][] = [];
  for (const [index, source] of stack.entries()) {
    if (source.z === undefined) {
      runs.push([]);
      continue;
    }
    const lower = runs.filter((_run, other) => {
      const candidate = stack[other];
      return candidate !== undefined && isBelow(candidate, source);
    });
    runs.push([...longest(lower), index]);
  }
  return new Set(longest(runs));
}

const longest = (runs: readonly (readonly number[])[]) =>
  runs.reduce<readonly number[]>((best, run) => (run.length > best.length ? run : best), []);

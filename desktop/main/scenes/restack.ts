/** Gives sources another place in the stack by changing the height of as few of them as possible. */
import type { SceneSource } from '#shared/scene-schema/scene.ts';

export interface Stack {
  /** From the bottom up. The sources that aren't named here stay at their height. */
  readonly ids: readonly string[];
  /** It has yet to get its height. */
  readonly isNew: (id: string) => boolean;
}

export function restack(sources: readonly SceneSource[], stack: Stack): readonly SceneSource[] {
  const heights = newHeights(sources, stack);
  return sources.map((source) => ({ ...source, z: heights.get(source.id) ?? source.z }));
}

function newHeights(sources: readonly SceneSource[], { ids, isNew }: Stack): ReadonlyMap<string, number> {
  const heights = new Map(sources.map(({ id, z }) => [id, z]));
  // Of two that are equally high, the one that the scene lists first lies below.
  const fromBelow = sources.toSorted((a, b) => a.z - b.z).map(({ id }) => id);
  const kept = longestRun(ids.map((id) => (isNew(id) ? Number.NaN : fromBelow.indexOf(id))));
  const changes = new Map<string, number>();
  for (let start = 0; start < ids.length; start++) {
    if (kept.has(start)) continue;
    let end = start;
    while (end < ids.length && !kept.has(end)) end++;
    const [below, above] = [heights.get(ids[start - 1] ?? ''), heights.get(ids[end] ?? '')];
    // Equally high neighbours leave no room between them.
    if (below !== undefined && below === above) return new Map(ids.map((id, index) => [id, index]));
    for (const [index, id] of ids.slice(start, end).entries()) {
      changes.set(id, between(below, above, index + 1, end - start));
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

/** The places of the longest run in which each number is higher than the one before, whatever stands between them. */
function longestRun(numbers: readonly number[]): ReadonlySet<number> {
  const longest = (runs: readonly (readonly number[])[]) =>
    runs.reduce((best, run) => (run.length > best.length ? run : best), []);
  const runs: (readonly number[])[] = [];
  for (const [index, number] of numbers.entries()) {
    const lower = runs.filter((_run, other) => (numbers[other] ?? number) < number);
    runs.push(Number.isNaN(number) ? [] : [...longest(lower), index]);
  }
  return new Set(longest(runs));
}

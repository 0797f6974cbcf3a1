/** Random values for tests. The same seed always gives the same values, so that a failed test can be repeated. */

export interface Random {
  /** Both limits are possible results. */
  int(low: number, high: number): number;
  chance(probability: number): boolean;
  pick<T>(choices: readonly [T, ...T[]]): T;
  list<T>(low: number, high: number, make: (index: number) => T): T[];
}

export function seededRandom(seed: number): Random {
  let state = seed >>> 0;
  /** From 0 up to, but not including, 1. The method is known as mulberry32. */
  function next(): number {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }
  const int = (low: number, high: number) => low + Math.floor(next() * (high - low + 1));
  return {
    int,
    chance: (probability) => next() < probability,
    pick: (choices) => choices[int(0, choices.length - 1)] ?? choices[0],
    list: (low, high, make) => Array.from({ length: int(low, high) }, (_, index) => make(index)),
  };
}

/** Repeats a check every few ms until it holds, with patience for a busy machine. */
import { expect } from 'vitest';

export function eventually<T>(read: () => T) {
  return expect.poll(read, { interval: 5, timeout: 20_000 });
}

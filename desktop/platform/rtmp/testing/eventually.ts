/** Waits long enough for a busy PC. */
import { expect } from 'vitest';

export function eventually<T>(read: () => T) {
  return expect.poll(read, { interval: 5, timeout: 20_000 });
}

import { test } from 'vitest';
import { stopAndGo } from './stop-and-go.ts';

test.each([
  { isAtOnce: true, delaySec: 0 },
  { isAtOnce: false, delaySec: 3 },
])('a Go Live after any Stop shows viewers the studio again: %o', (how) => stopAndGo(how));

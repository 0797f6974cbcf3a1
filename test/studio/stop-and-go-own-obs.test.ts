import { test } from 'vitest';
import { stopAndGo } from './stop-and-go.ts';

test.each([
  { isAtOnce: false, delaySec: 0 },
  { isAtOnce: true, delaySec: 3 },
])("a Go Live after any Stop shows viewers the streamer's OBS again: %o", (how) => stopAndGo(how, 'red'));

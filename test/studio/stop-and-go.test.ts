import { test } from 'vitest';
import { stopAndGo } from './stop-and-go.ts';

test.each([
  { isAtOnce: true, delaySec: 0 },
  { isAtOnce: false, delaySec: 3 },
])('viewers see the hidden OBS again when the streamer goes live after any kind of Stop: %o', (how) => stopAndGo(how));

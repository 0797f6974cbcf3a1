import { test } from 'vitest';
import { stopAndGo } from './stop-and-go.ts';

test.each([
  { isAtOnce: false, delaySec: 0 },
  { isAtOnce: true, delaySec: 3 },
])("viewers see the streamer's OBS again when the streamer goes live after any kind of Stop: %o", (how) =>
  stopAndGo(how, 'red'),
);

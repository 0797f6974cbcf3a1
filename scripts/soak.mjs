/**
 * Plays half an hour of a streamer's evening with the real app: `npm run soak`. The app must not lose the broadcast, go
 * live unasked or use more and more memory. The variables MINUTES and SEED change the evening's length and course.
 */
import { root, setUp } from './setup.mjs';

setUp('test');
const { startVitest } = await import('vitest/node');
await startVitest('test', [], {
  root,
  config: false,
  watch: false,
  include: ['test/soak/soak.ts'],
  globalSetup: 'test/support/build.ts',
  setupFiles: 'test/support/remove-folders.ts',
});

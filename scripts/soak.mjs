/**
 * `npm run soak`: plays half an hour of a streamer's evening with the real app, which must not lose the broadcast, send
 * it unasked or need ever more memory. The variables MINUTES and SEED change the evening's length and course.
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

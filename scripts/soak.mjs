/**
 * `npm run soak`: half an hour of a streamer's evening with the real app, which must break no rule and need no more memory
 * at its end. MINUTES and SEED in the environment change it.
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

/** Bundles the program once, for all tests that start it. */
import { build } from 'esbuild';
import { buildAll, forNode } from '../../scripts/build.mjs';

export default async function buildForTests(): Promise<void> {
  await buildAll();
  await build({
    ...forNode,
    entryPoints: {
      'test-app': 'test/support/run-app.ts',
      'test-studio': 'test/studio/studio-process.ts',
      'test-archiver': 'test/chatlog/archiver.ts',
      games: 'dev/games/main.ts',
    },
  });
}

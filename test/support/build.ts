/** Builds the app and the programs that tests start, only once for all groups of tests. */
import { build } from 'esbuild';
import { buildAll, forNode } from '../../scripts/build.mjs';

const run = globalThis as { isBuilt?: boolean };

export default async function buildForTests(): Promise<void> {
  if (run.isBuilt) return;
  run.isBuilt = true;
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

/** `npm run bench` runs all benchmarks in dev/bench/, `npm run bench -- rtmp` only the benchmark `rtmp`. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, setUp } from './setup.mjs';

setUp('run');
const { build } = await import('esbuild');
const { buildAll, forNode } = await import('./build.mjs');
await buildAll();
const entryOf = (/** @type {string} */ name) => join(root, `dev/bench/${name}/main.ts`);
const isOption = (/** @type {string} */ argument) => argument.startsWith('--');
const named = process.argv.slice(2).filter((argument) => !isOption(argument));
const names =
  named.length > 0 ? named : readdirSync(join(root, 'dev/bench')).filter((name) => existsSync(entryOf(name)));
for (const name of names) {
  await build({ ...forNode, entryPoints: { [`bench-${name}`]: entryOf(name) } });
  console.log(`\n${name}`);
  run(process.execPath, [`dist/bench-${name}.js`, ...process.argv.slice(2).filter(isOption)]);
}

/** `npm run bench` runs all benchmarks in dev/bench/, `npm run bench -- rtmp` only the benchmark `rtmp`. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, setUp } from './setup.mjs';

setUp('run');
const options = process.argv.slice(2).filter((argument) => argument.startsWith('--'));
const named = process.argv.slice(2).filter((argument) => !options.includes(argument));
const entryOf = (/** @type {string} */ name) => join(root, `dev/bench/${name}/main.ts`);
const all = readdirSync(join(root, 'dev/bench')).filter((name) => existsSync(entryOf(name)));
const unknown = named.find((name) => !all.includes(name));
if (unknown !== undefined) {
  console.error(`There is no benchmark "${unknown}", only ${all.join(', ')}.`);
  process.exit(1);
}

const { build } = await import('esbuild');
const { buildAll, forNode } = await import('./build.mjs');
await buildAll();
for (const name of named.length > 0 ? named : all) {
  await build({ ...forNode, entryPoints: { [`bench-${name}`]: entryOf(name) } });
  console.log(`\n${name}`);
  run(process.execPath, [`dist/bench-${name}.js`, ...options]);
}

/** `npm run bench`: runs the benchmarks of dev/bench one after the other, or those that are named. */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, setUp } from './setup.mjs';

setUp('run');
const { build } = await import('esbuild');
const isOption = (/** @type {string} */ argument) => argument.startsWith('--');
const named = process.argv.slice(2).filter((argument) => !isOption(argument));
const names = named.length > 0 ? named : readdirSync(join(root, 'dev/bench'));
for (const name of names) {
  const outfile = join(root, `dist/bench/${name}.js`);
  await build({
    entryPoints: [join(root, `dev/bench/${name}/main.ts`)],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
  console.log(`\n${name}`);
  run(process.execPath, [outfile, ...process.argv.slice(2).filter(isOption)]);
}

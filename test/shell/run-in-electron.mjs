/**
 * Runs the checks of `contract.ts` on a PC that has Electron: `node test/shell/run-in-electron.mjs`. With `--stand-in`,
 * they run on the stand-in for Electron.
 */
import { build } from 'esbuild';
import { spawnSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installElectron } from '../electron/install.mjs';

const root = fileURLToPath(new URL('../..', import.meta.url));
const out = 'dist/shell-contract';

/**
 * @param {'esm' | 'cjs'} format
 * @param {string} extension
 * @param {string[]} entryPoints
 */
async function bundle(format, extension, entryPoints) {
  await build({
    absWorkingDir: root,
    entryPoints,
    outdir: out,
    outbase: '.',
    entryNames: '[name]',
    outExtension: { '.js': extension },
    format,
    bundle: true,
    platform: 'node',
    packages: 'external',
  });
}

await bundle('esm', '.mjs', ['test/shell/electron-main.ts']);
await bundle('cjs', '.cjs', [
  'desktop/platform/shell/electron/preload.ts',
  'test/shell/sample-bridge.ts',
  'test/shell/echo-process.ts',
]);
const program = process.argv.includes('--stand-in')
  ? `node "${await installElectron(join(root, out))}"`
  : 'npx electron';
// Without a folder of its own, Electron would use the data of an installed app.
const data = join(root, out, 'user-data');
rmSync(data, { recursive: true, force: true });
const electron = spawnSync(`${program} ${out}/electron-main.mjs "--user-data-dir=${data}"`, {
  cwd: root,
  stdio: 'inherit',
  shell: true,
});
process.exit(electron.status ?? 1);

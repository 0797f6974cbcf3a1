/** Runs the checks of `contract.ts` on a PC that has Electron: `node test/shell/run-in-electron.mjs`. */
import { build } from 'esbuild';
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';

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
const electron = spawnSync('npx', ['electron', `${out}/electron-main.mjs`], {
  cwd: root,
  stdio: 'inherit',
  shell: true,
});
process.exit(electron.status ?? 1);

/** Builds the stand-in for Electron. */
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

/**
 * Files in the folder can then import `electron`. Resolves with the path of the script that runs an app.
 * @param {string} folder
 */
export async function installElectron(folder) {
  const outdir = join(folder, 'node_modules/electron');
  await build({
    absWorkingDir: fileURLToPath(new URL('.', import.meta.url)),
    entryPoints: { index: 'electron.ts', 'utility-child': 'utility-child.ts' },
    outdir,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    logLevel: 'warning',
  });
  return join(outdir, 'index.js');
}

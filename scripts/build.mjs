/** Bundles the program into dist/: one file for each process and each page script, with the data files they read. */
import { build } from 'esbuild';
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const out = join(root, 'dist');

/** @type {import('esbuild').BuildOptions} */
const common = { absWorkingDir: root, bundle: true, sourcemap: true, logLevel: 'warning', outdir: out, outbase: '.' };

/** @type {import('esbuild').BuildOptions} */
const forNode = { ...common, platform: 'node', target: 'node20', format: 'esm', packages: 'external' };

export async function buildAll() {
  await build({
    ...forNode,
    entryPoints: {
      main: 'desktop/main/main.ts',
      'media-process': 'desktop/media/media-process.ts',
      'dev/service': 'dev/service/main.ts',
      'dev/bench-rtmp': 'dev/bench/rtmp/main.ts',
    },
  });
  await build({
    ...common,
    format: 'cjs',
    outExtension: { '.js': '.cjs' },
    entryPoints: { 'pages/zorv': 'desktop/pages/zorv.ts', 'pages/splash-bridge': 'desktop/pages/splash-bridge.ts' },
  });
  cpSync(join(root, 'shared/irl/assets'), join(out, 'shared/irl/assets'), { recursive: true });
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await buildAll();

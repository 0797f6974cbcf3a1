/** Bundles the app into dist/: a file for each process and for each script that runs in a window, and data files. */
import { chmodSync, cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { installNpmPackages, root } from './setup.mjs';
import { buildVisionScripts } from './vision-scripts.mjs';

const out = join(root, 'dist');

/** @type {import('esbuild').BuildOptions} */
const common = { absWorkingDir: root, bundle: true, sourcemap: true, logLevel: 'warning', outdir: out, outbase: '.' };

/** @type {import('esbuild').BuildOptions} */
export const forNode = { ...common, platform: 'node', target: 'node20', format: 'esm', packages: 'external' };

export async function buildAll() {
  // On a fresh machine, this file is loaded before `installNpmPackages` has installed esbuild.
  const { build } = await import('esbuild');
  await build({
    ...forNode,
    entryPoints: {
      main: 'desktop/main/entry.ts',
      'media-process': 'desktop/media/media-process.ts',
      'steam-setup': 'desktop/main/game-state/steam/setup-process.ts',
      'chatlog-thread': 'desktop/main/chatlog/thread.ts',
      'dev/service': 'dev/service/main.ts',
      'dev/media-helper': 'dev/players/helper.ts',
      'dev/music-desk': 'dev/players/desk.ts',
      'dev/install-obs': 'dev/obs/install.ts',
    },
  });
  await build({
    ...common,
    format: 'cjs',
    outExtension: { '.js': '.cjs' },
    external: ['electron'],
    platform: 'node',
    entryPoints: {
      preload: 'desktop/platform/shell/electron/preload.ts',
      'obs-watchdog': 'desktop/main/managed-obs/launch/watchdog.ts',
      'pages/zorv': 'desktop/pages/zorv.ts',
      'pages/splash-bridge': 'desktop/pages/splash-bridge.ts',
    },
  });
  await build({ ...common, entryPoints: { 'pages/splash': 'desktop/pages/splash/splash.ts' } });
  await buildVisionScripts(join(out, 'vision'));
  for (const name of ['splash', 'unreachable']) writeFileSync(join(out, `pages/${name}.html`), ownPage(name));
  // The app starts this file as a program.
  chmodSync(join(out, 'dev/media-helper.js'), 0o755);
  cpSync(join(root, 'desktop/main/local-media/helper/media-local-helper.ps1'), join(out, 'media-local-helper.ps1'));
  cpSync(join(root, 'shared/irl/cards/assets'), join(out, 'shared/irl/cards/assets'), { recursive: true });
}

/**
 * Icon and style are part of the page, so that the page never appears without them.
 * @param {string} name
 */
function ownPage(name) {
  const icon = readFileSync(join(root, 'build/icon.svg')).toString('base64');
  const style = readFileSync(join(root, 'desktop/pages/style.css'), 'utf8');
  return readFileSync(join(root, `desktop/pages/${name}/${name}.html`), 'utf8')
    .replace('../../../build/icon.svg', `data:image/svg+xml;base64,${icon}`)
    .replace('<link rel="stylesheet" href="../style.css" />', `<style>\n${style}</style>`);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  installNpmPackages();
  await buildAll();
}

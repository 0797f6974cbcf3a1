/**
 * Builds the modules of the screen detection as plain scripts, for the service's page and its workers. Each script puts
 * its module into the global `VeskVision`.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './setup.mjs';

const folder = join(root, 'shared/game-state/vision');

/** Answers the name of a module in `VeskVision`: for `vision-calib-search.ts` it is `calibSearch`. */
const keyOf = (/** @type {string} */ file) =>
  file.replace(/^.*vision-|\.ts$/g, '').replace(/-(\w)/g, (_, letter) => letter.toUpperCase());

/**
 * Makes each script take the other modules from `VeskVision`, in place of a copy of their code.
 * @type {import('esbuild').Plugin}
 */
const siblings = {
  name: 'siblings',
  setup(build) {
    build.onResolve({ filter: /\/vision-[\w-]+\.ts$/ }, ({ path, importer }) =>
      importer === '<stdin>' ? undefined : { path: keyOf(path), namespace: 'sibling' },
    );
    build.onLoad({ filter: /./, namespace: 'sibling' }, ({ path }) => ({
      contents: `module.exports = globalThis.VeskVision?.${path} ?? {};`,
    }));
  },
};

export async function buildVisionScripts(/** @type {string} */ outdir) {
  const { build } = await import('esbuild');
  const modules = readdirSync(folder).filter((file) => /^vision-[\w-]+\.ts$/.test(file));
  const buildScript = (/** @type {string} */ file) =>
    build({
      stdin: {
        contents: `import * as exported from './${file}';
          (globalThis.VeskVision ??= {}).${keyOf(file)} = { ...exported };`,
        resolveDir: folder,
      },
      outfile: join(outdir, file.replace(/\.ts$/, '.js')),
      bundle: true,
      format: 'iife',
      target: 'es2022',
      logLevel: 'warning',
      plugins: [siblings],
    });
  await Promise.all(modules.map(buildScript));
}

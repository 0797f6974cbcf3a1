/**
 * Builds the scripts with which a page of the service recognises games' screens. Each script puts its functions into
 * the global object `VeskVision`.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './setup.mjs';

const folder = join(root, 'shared/game-state/vision');

/**
 * The script `vision-calib-search.ts` becomes the property `calibSearch` of `VeskVision`.
 * @param {string} file
 */
const keyOf = (file) => file.replace(/^.*vision-|\.ts$/g, '').replace(/-(\w)/g, (_, letter) => letter.toUpperCase());

/**
 * Each script takes the functions of the others from `VeskVision`. Otherwise it would contain a copy of them.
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

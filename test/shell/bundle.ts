/** Compiles a TypeScript file and everything that it imports into a single JavaScript file. */
import { join, parse } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

/** Returns the path of the JavaScript file. */
export async function bundle(source: URL, folder: string): Promise<string> {
  const path = fileURLToPath(source);
  const outfile = join(folder, `${parse(path).name}.cjs`);
  await build({ entryPoints: [path], outfile, bundle: true, platform: 'node', format: 'cjs', logLevel: 'error' });
  return outfile;
}

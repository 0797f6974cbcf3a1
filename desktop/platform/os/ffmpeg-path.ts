/** Finds the ffmpeg program that everything here runs. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

interface Place {
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly platform: NodeJS.Platform;
  /** The folder of the running code. */
  readonly codeFolder: string;
}

/** `VESK_FFMPEG` wins, then the program shipped with the app, then whatever the search path has. */
export function ffmpegPath(place: Partial<Place> = {}): string {
  const { env = process.env, platform = process.platform, codeFolder = import.meta.dirname } = place;
  const name = platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg';
  return env['VESK_FFMPEG'] || shippedProgram(name, codeFolder) || name;
}

/** Looks in `vendor/` beside the code and in the folders above it, up to the app's own. */
function shippedProgram(name: string, codeFolder: string): string | null {
  for (let folder = codeFolder; ; folder = dirname(folder)) {
    const program = join(unpacked(folder), 'vendor', name);
    if (existsSync(program)) return program;
    if (existsSync(join(folder, 'package.json')) || folder === dirname(folder)) return null;
  }
}

/** Nothing can be started from inside the app's packed archive; its programs lie in a twin folder beside it. */
function unpacked(folder: string): string {
  return folder.replace(/\.asar(?=[\\/]|$)/, '.asar.unpacked');
}

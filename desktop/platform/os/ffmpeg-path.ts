/** Finds the ffmpeg program that everything here runs. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { appFolders } from './app-folders.ts';

interface Place {
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly platform: NodeJS.Platform;
  /** The folder of the running code. */
  readonly codeFolder: string | undefined;
}

/** `VESK_FFMPEG` wins, then the program shipped with the app, then whatever the search path has. */
export function ffmpegPath(place: Partial<Place> = {}): string {
  const { env = process.env, platform = process.platform, codeFolder } = place;
  const name = platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg';
  return env.VESK_FFMPEG || shippedProgram(name, codeFolder) || name;
}

/** In `vendor/` beside the code or above it. */
function shippedProgram(name: string, codeFolder: string | undefined): string | undefined {
  return appFolders(codeFolder)
    .map((folder) => join(unpacked(folder), 'vendor', name))
    .find(existsSync);
}

/** Nothing can be started from inside the app's packed archive; its programs lie in a twin folder beside it. */
function unpacked(folder: string): string {
  return folder.replace(/\.asar(?=[\\/]|$)/, '.asar.unpacked');
}

/** Finds the ffmpeg program that the whole app runs. */
import { join } from 'node:path';
import { shippedFile } from './app-folders.ts';

interface Place {
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly platform: NodeJS.Platform;
  /** The folder of the running code. */
  readonly codeFolder: string | undefined;
}

/** `VESK_FFMPEG` comes first, then the ffmpeg that ships with the app, then the ffmpeg on the search path. */
export function ffmpegPath(place: Partial<Place> = {}): string {
  const { env = process.env, platform = process.platform, codeFolder } = place;
  const name = platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg';
  return env.VESK_FFMPEG || shippedFile(join('vendor', name), codeFolder) || name;
}

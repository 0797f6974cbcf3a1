/** Finds the ffmpeg program that the whole app runs. */
import { join } from 'node:path';
import { shippedFile } from './app-folders.ts';

interface Place {
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly platform: NodeJS.Platform;
  readonly codeFolder: string | undefined;
}

/**
 * Returns the path of the ffmpeg to run: the path in the variable `VESK_FFMPEG`, else the ffmpeg that ships with the
 * app, else the name `ffmpeg`, which the system looks up on its search path.
 */
export function ffmpegPath(place: Partial<Place> = {}): string {
  const { env = process.env, platform = process.platform, codeFolder } = place;
  const name = platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg';
  return env.VESK_FFMPEG || shippedFile(join('vendor', name), codeFolder) || name;
}

import { join } from 'node:path';
import { shippedFile } from './app-folders.ts';

interface Place {
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly platform: NodeJS.Platform;
  readonly codeFolder: string | undefined;
}

/** A bare name is looked up on the system's search path. */
export function ffmpegPath(place: Partial<Place> = {}): string {
  const { env = process.env, platform = process.platform, codeFolder } = place;
  const name = platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg';
  return env.VESK_FFMPEG || shippedFile(join('vendor', name), codeFolder) || name;
}

/** Starts a real music player and a sound server for a test of the app's music controls. */
import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { onTestFinished } from 'vitest';
import { startMusicDesk } from '../../dev/players/desk.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const run = promisify(execFile);

export interface Music {
  /** With these variables the app finds the music player and the sound server. */
  readonly env: Readonly<Record<string, string>>;
  readonly isPlaying: () => Promise<boolean>;
  /** In the current song, in seconds. */
  readonly position: () => Promise<number>;
  /** In percent. */
  readonly volume: () => Promise<number>;
  readonly setVolume: (percent: number) => Promise<void>;
}

export async function startMusic(songSeconds: number): Promise<Music> {
  const desk = await startMusicDesk({ folder: temporaryFolder(), songSeconds, hasMixer: true });
  onTestFinished(desk.close);
  const env = { ...process.env, ...desk.env };
  const tell = async (program: string, ...args: string[]) => (await run(program, args, { env, timeout: 4000 })).stdout;
  const property = async (name: string) => {
    const object = ['org.mpris.MediaPlayer2.mpv', '/org/mpris/MediaPlayer2', 'org.mpris.MediaPlayer2.Player'];
    return (await tell('busctl', '--user', 'get-property', ...object, name)).replace(/^\w+ /, '').trim();
  };
  /** The sound server's number for the music player, which comes first because it began to play before any page. */
  const stream = async () => /^\d+/.exec(await tell('pactl', 'list', 'short', 'sink-inputs'))?.[0] ?? '';
  return {
    env: { ...desk.env, VESK_MEDIA_HELPER: fileURLToPath(new URL('../../dist/dev/media-helper.js', import.meta.url)) },
    isPlaying: async () => (await property('PlaybackStatus')) === '"Playing"',
    position: async () => Number(await property('Position')) / 1e6,
    volume: async () => Number(/(\d+)%/.exec(await tell('pactl', 'list', 'sink-inputs'))?.[1]),
    async setVolume(percent) {
      await tell('pactl', 'set-sink-input-volume', await stream(), `${percent}%`);
    },
  };
}

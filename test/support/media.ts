/** Reads recordings and live streams with ffmpeg and ffprobe. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { asText, finiteNumber, listOf, recordOf } from '#shared/outside-data.ts';
import { frameNumberFilter, readFrameNumbers } from './test-picture.ts';

const run = promisify(execFile);

export interface VideoTrack {
  readonly codec: string;
  readonly width: number;
  readonly height: number;
  readonly fps: number;
}

export interface AudioTrack {
  readonly codec: string;
  readonly sampleRate: number;
  readonly channels: number;
}

export interface MediaInfo {
  readonly video: readonly VideoTrack[];
  readonly audio: readonly AudioTrack[];
}

const number = (value: unknown) => finiteNumber(value) ?? 0;

/** ffprobe tells a frame rate as a fraction, such as "30/1". */
function rate(value: unknown): number {
  const [frames, seconds] = asText(value).split('/');
  return number(frames) / (number(seconds) || 1);
}

/** Rejects if there is nothing to read within 10 s. `input` contains further arguments for ffprobe. */
export async function probe(source: string, input: readonly string[] = []): Promise<MediaInfo> {
  const args = ['-v', 'error', '-show_streams', '-of', 'json', ...input, source];
  const { stdout } = await run('ffprobe', args, { timeout: 10_000 });
  const answer: unknown = JSON.parse(stdout);
  const streams = listOf(recordOf(answer).streams).map(recordOf);
  const tracks = (type: string) => streams.filter(({ codec_type }) => codec_type === type);
  return {
    video: tracks('video').map(({ codec_name, width, height, avg_frame_rate }) => ({
      codec: asText(codec_name),
      width: number(width),
      height: number(height),
      fps: rate(avg_frame_rate),
    })),
    audio: tracks('audio').map(({ codec_name, sample_rate, channels }) => ({
      codec: asText(codec_name),
      sampleRate: number(sample_rate),
      channels: number(channels),
    })),
  };
}

export interface Decoded {
  /** The number that `publishTestPicture` has drawn into each frame. A frame of the card counts as 0. */
  readonly frames: readonly number[];
  /** What ffmpeg has complained about while it decoded picture and sound. */
  readonly errors: readonly string[];
}

/** Lines that begin with "[NULL" are harmless. */
const isOfDecoder = (line: string) => line !== '' && !/^\[NULL @|^ +Last message repeated/.test(line);

/** Tells which frames a recording contains, and whether they are intact. */
export async function decode(file: string): Promise<Decoded> {
  // Keeps the exact times, because two frames may be very close where the program has switched to another source.
  const output = ['-enc_time_base', '-1', '-f', 'rawvideo', 'pipe:1'];
  const video = ['-map', '0:v', '-vf', frameNumberFilter, '-fps_mode', 'passthrough', ...output];
  const audio = ['-map', '0:a?', '-f', 'null', '-'];
  // Without `-fpsprobesize 0`, ffmpeg looks for the frame rate first, and prints errors that look like the decoder's.
  const input = ['-v', 'error', '-nostdin', '-fpsprobesize', '0', '-i', file];
  const { stdout, stderr } = await run('ffmpeg', [...input, ...video, ...audio], {
    encoding: 'buffer',
    maxBuffer: 64 * 1024 * 1024,
  });
  return { frames: readFrameNumbers(stdout), errors: stderr.toString().split('\n').filter(isOfDecoder) };
}

/**
 * Sends a moving test picture with a tone, in place of OBS or a phone. The number of each frame is drawn at its top
 * edge as 16 black or white blocks, so that a test can tell which frames have arrived.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { endProcess } from './end-process.ts';

const BITS = 16;
/**
 * Black and white blocks at the top of the test picture show the number of each frame. `ROW` is the height of the
 * blocks, as a share of the picture's height.
 */
const ROW = 1 / 18;

export interface TestPictureOptions {
  readonly size?: string;
  readonly fps?: number;
  /**
   * The colour of the picture, by which a test recognises the sender. Without a value, the picture is a moving test
   * pattern.
   */
  readonly colour?: string;
  /** The number of the first frame. Two senders with different numbers can be told apart. */
  readonly firstFrame?: number;
  /** The time between two key frames, in seconds. */
  readonly keyframeSec?: number;
  /**
   * How many earlier frames the encoder may refer to. The number must not be lower than in the card, or ffmpeg
   * complains when the card appears.
   */
  readonly refs?: number;
  /** The constant bitrate of the picture. Without a value, the bitrate varies with the picture. */
  readonly kbps?: number;
  readonly sound?: 'aac' | 'mp3' | 'none';
  /** After how many seconds the sound ends. The picture goes on without sound. */
  readonly soundSec?: number;
}

export interface TestPicture {
  readonly process: ChildProcess;
  /** Returns the number of the next frame that will be sent. The number is updated ten times a second. */
  frame(): number;
  /** Returns the error messages of ffmpeg. */
  errors(): string;
  /** Ends the stream as OBS does when the streamer stops streaming. */
  stop(): Promise<void>;
}

function drawFrameNumber(firstFrame: number): string {
  const row = `h=ih*${ROW}:t=fill`;
  const blocks = Array.from({ length: BITS }, (_, index) => {
    const isSet = `mod(floor((n+${firstFrame})/${2 ** (BITS - 1 - index)}),2)`;
    return `drawbox=x=${index}*iw/${BITS}:y=0:w=iw/${BITS}:${row}:color=white:enable='${isSet}'`;
  });
  return [`drawbox=x=0:y=0:w=iw:${row}:color=black`, ...blocks].join(',');
}

/** Sends a test picture (H.264) and a test tone to an RTMP address until `stop` is called. */
export function publishTestPicture(
  url: string,
  {
    size = '320x180',
    fps = 30,
    colour,
    firstFrame = 0,
    keyframeSec = 1,
    refs = 1,
    kbps,
    sound = 'aac',
    soundSec,
  }: TestPictureOptions = {},
): TestPicture {
  const scene = colour === undefined ? 'testsrc2=' : `color=${colour}:`;
  const picture = ['-re', '-f', 'lavfi', '-i', `${scene}size=${size}:rate=${fps},${drawFrameNumber(firstFrame)}`];
  const length = soundSec === undefined ? '' : `:duration=${soundSec}`;
  const tone = ['-re', '-f', 'lavfi', '-i', `sine=frequency=440:sample_rate=48000${length}`];
  // Encodes with a single thread, which needs half as much processor time as a thread for each core.
  const encoder = ['-c:v', 'libx264', '-threads', '1', '-preset', 'ultrafast', '-tune', 'zerolatency'];
  const video = [...encoder, '-pix_fmt', 'yuv420p'];
  const limits = ['-b:v', '-maxrate', '-bufsize'].flatMap((limit) => [limit, `${kbps ?? 2500}k`]);
  const rate = kbps === undefined ? limits : [...limits, '-minrate', `${kbps}k`, '-x264-params', 'nal-hrd=cbr'];
  const groups = ['-g', String(fps * keyframeSec), '-sc_threshold', '0', '-refs', String(refs)];
  // Encodes MP3 with 44.1 kHz, because the FLV format doesn't allow MP3 with 48 kHz.
  const audio = {
    aac: ['-c:a', 'aac', '-b:a', '128k'],
    mp3: ['-c:a', 'libmp3lame', '-ar', '44100'],
    none: ['-an'],
  }[sound];
  // Keeps ffmpeg from waiting for more sound after the sound has ended.
  const goesOn = soundSec === undefined ? [] : ['-max_interleave_delta', '100000'];
  const encode = [...video, ...rate, ...groups, ...audio];
  // Makes ffmpeg report ten times a second which frame it sends. The tests on Windows use an older ffmpeg that can't do
  // so.
  const report = process.platform === 'win32' ? [] : ['-progress', 'pipe:1', '-stats_period', '0.1'];
  const args = ['-v', 'error', '-nostdin', ...report, ...picture, ...tone, ...encode, ...goesOn, '-f', 'flv', url];

  const child = spawn('ffmpeg', args, { stdio: ['ignore', 'pipe', 'pipe'] });
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    errors += text;
  });
  let frame = firstFrame;
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    const sent = /^frame=(\d+)/m.exec(text)?.[1];
    if (sent) frame = firstFrame + Number(sent);
  });
  return { process: child, frame: () => frame, errors: () => errors, stop: () => endProcess(child, 'SIGINT') };
}

/** The ffmpeg filter that reduces each frame to the 16 blocks at its top edge, with one grey pixel for each block. */
export const frameNumberFilter = `crop=iw:ih*${ROW}:0:0,scale=${BITS}:1:flags=area,format=gray`;

/** Returns the number of each frame. `pixels` is the output of ffmpeg with `frameNumberFilter`. */
export function readFrameNumbers(pixels: Uint8Array): number[] {
  return Array.from({ length: pixels.length / BITS }, (_, frame) =>
    pixels.subarray(frame * BITS, (frame + 1) * BITS).reduce((number, grey) => number * 2 + (grey > 127 ? 1 : 0), 0),
  );
}

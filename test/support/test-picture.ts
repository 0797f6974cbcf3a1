/**
 * Sends a moving test picture with a tone, in place of OBS or a phone. At the top edge, 16 black or white blocks show
 * the number of each frame, so that a test can tell which frames have arrived.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { endProcess } from './end-process.ts';

const BITS = 16;
/** The height of the blocks with the frame's number, as a share of the picture's height. */
const ROW = 1 / 18;

export interface TestPictureOptions {
  readonly size?: string;
  readonly fps?: number;
  /** Without a colour, the picture is a moving test pattern. */
  readonly colour?: string;
  /** With different numbers, a test can tell two senders apart. */
  readonly firstFrame?: number;
  /** The time between two key frames. */
  readonly keyframeSec?: number;
  /** How many earlier frames the encoder may refer to. ffmpeg complains about the card if the card has more. */
  readonly refs?: number;
  /** Without a value, the bitrate varies with the picture. */
  readonly kbps?: number;
  readonly sound?: 'aac' | 'mp3' | 'none';
  /** When the sound ends. The picture goes on without sound. */
  readonly soundSec?: number;
}

export interface TestPicture {
  readonly process: ChildProcess;
  /** The number of the next frame that will be sent, updated ten times a second. */
  frame(): number;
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
  // A single thread needs half as much processor time as a thread for each core.
  const encoder = ['-c:v', 'libx264', '-threads', '1', '-preset', 'ultrafast', '-tune', 'zerolatency'];
  const video = [...encoder, '-pix_fmt', 'yuv420p'];
  const limits = ['-b:v', '-maxrate', '-bufsize'].flatMap((limit) => [limit, `${kbps ?? 2500}k`]);
  const rate = kbps === undefined ? limits : [...limits, '-minrate', `${kbps}k`, '-x264-params', 'nal-hrd=cbr'];
  const groups = ['-g', String(fps * keyframeSec), '-sc_threshold', '0', '-refs', String(refs)];
  // The FLV format doesn't allow MP3 with 48 kHz.
  const audio = {
    aac: ['-c:a', 'aac', '-b:a', '128k'],
    mp3: ['-c:a', 'libmp3lame', '-ar', '44100'],
    none: ['-an'],
  }[sound];
  // Otherwise ffmpeg would wait for more sound.
  const goesOn = soundSec === undefined ? [] : ['-max_interleave_delta', '100000'];
  const encode = [...video, ...rate, ...groups, ...audio];
  // The tests on Windows use an older ffmpeg, which can't report its frames so often.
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

/** Reduces each frame to the 16 blocks at its top edge, with one grey pixel for each block. */
export const frameNumberFilter = `crop=iw:ih*${ROW}:0:0,scale=${BITS}:1:flags=area,format=gray`;

/** `pixels` is the output of ffmpeg with `frameNumberFilter`. */
export function readFrameNumbers(pixels: Uint8Array): number[] {
  return Array.from({ length: pixels.length / BITS }, (_, frame) =>
    pixels.subarray(frame * BITS, (frame + 1) * BITS).reduce((number, grey) => number * 2 + (grey > 127 ? 1 : 0), 0),
  );
}

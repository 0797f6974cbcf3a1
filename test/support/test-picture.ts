/**
 * A moving test picture with a tone. Each frame carries its number as 16 black or white blocks along the top edge,
 * which survive encoding and resizing: a recording tells exactly which frames arrived.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { endProcess } from './end-process.ts';

const BITS = 16;
/** The share of the picture's height that the blocks take. */
const ROW = 1 / 18;

export interface TestPictureOptions {
  readonly size?: string;
  readonly fps?: number;
  /** Fills the picture with one colour, except for the number, to tell whose picture it is. */
  readonly colour?: string;
  /** The number of the picture's first frame, to tell two pictures apart. */
  readonly firstFrame?: number;
  /** The time from key frame to key frame. */
  readonly keyframeSec?: number;
  /**
   * The number of reference frames. ffmpeg complains about a card that uses more of them than the program around it.
   */
  readonly refs?: number;
  /** A constant bitrate, which is kept even when the picture doesn't need it. */
  readonly kbps?: number;
  readonly sound?: 'aac' | 'mp3' | 'none';
  /** The sound ends after this long, and the picture goes on alone. */
  readonly soundSec?: number;
}

export interface TestPicture {
  readonly process: ChildProcess;
  /** The number of the frame that is sent now, at most 0.1 s old. After the end, the number of the next frame. */
  frame(): number;
  /** The errors that ffmpeg has printed. */
  errors(): string;
  /** Ends the publish as a streamer does. */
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

/** Publishes H.264 and sound to an RTMP address, in real time, until it is stopped. */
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
  // One thread takes half as much processor time as one thread for each core.
  const encoder = ['-c:v', 'libx264', '-threads', '1', '-preset', 'ultrafast', '-tune', 'zerolatency'];
  const video = [...encoder, '-pix_fmt', 'yuv420p'];
  const limits = ['-b:v', '-maxrate', '-bufsize'].flatMap((limit) => [limit, `${kbps ?? 2500}k`]);
  const rate = kbps === undefined ? limits : [...limits, '-minrate', `${kbps}k`, '-x264-params', 'nal-hrd=cbr'];
  const groups = ['-g', String(fps * keyframeSec), '-sc_threshold', '0', '-refs', String(refs)];
  // FLV has no MP3 of 48 kHz.
  const audio = {
    aac: ['-c:a', 'aac', '-b:a', '128k'],
    mp3: ['-c:a', 'libmp3lame', '-ar', '44100'],
    none: ['-an'],
  }[sound];
  // Otherwise ffmpeg would wait for the sound that has ended.
  const goesOn = soundSec === undefined ? [] : ['-max_interleave_delta', '100000'];
  const encode = [...video, ...rate, ...groups, ...audio];
  // The old ffmpeg that the tests on Windows use can't report so often, and nobody asks it for the frame.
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

/** The ffmpeg filter that leaves one grey pixel of each block. */
export const frameNumberFilter = `crop=iw:ih*${ROW}:0:0,scale=${BITS}:1:flags=area,format=gray`;

/** Reads the number of each frame from the pixels that `frameNumberFilter` leaves. */
export function readFrameNumbers(pixels: Uint8Array): number[] {
  return Array.from({ length: pixels.length / BITS }, (_, frame) =>
    pixels.subarray(frame * BITS, (frame + 1) * BITS).reduce((number, grey) => number * 2 + (grey > 127 ? 1 : 0), 0),
  );
}

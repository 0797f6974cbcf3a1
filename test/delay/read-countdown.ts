/** Reads the seconds that a countdown shows in a recording of 1280x720, by comparing its digits with drawn ones. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { resolveFontFile } from '../../desktop/media/delay/cards/countdown.ts';

const run = promisify(execFile);
const [WIDTH, HEIGHT] = [480, 70];
const TEXT_TOP = 0.78;
const DIGITS = `crop=${WIDTH}:${HEIGHT}:(iw-${WIDTH})/2:ih*${TEXT_TOP}-5,format=gray`;
const WHITE = 170;

/** Cuts the text out of each picture that comes through the filter. */
async function textsOf(input: readonly string[], filter: string): Promise<Uint8Array[]> {
  const output = ['-fps_mode', 'passthrough', '-f', 'rawvideo', 'pipe:1'];
  const { stdout } = await run(
    'ffmpeg',
    ['-v', 'error', '-nostdin', ...input, '-vf', `${filter},${DIGITS}`, ...output],
    {
      encoding: 'buffer',
      maxBuffer: 256 * 1024 * 1024,
    },
  );
  const bytes = WIDTH * HEIGHT;
  return Array.from({ length: stdout.length / bytes }, (_, at) => stdout.subarray(at * bytes, (at + 1) * bytes));
}

/** The seconds in these frames of the recording, in their order. */
export async function readCountdown(file: string, frames: readonly number[]): Promise<number[]> {
  const text = String.raw`back in 0\:%{eif\:n\:d\:2}`;
  const place = `fontsize=60:fontcolor=white:x=(w-text_w)/2:y=h*${TEXT_TOP}`;
  const drawn = await textsOf(
    ['-f', 'lavfi', '-t', '60', '-i', 'color=black:size=1280x720:rate=1'],
    `drawtext=fontfile=${resolveFontFile()}:text='${text}':${place}`,
  );
  const shown = await textsOf(['-i', file], `select='${frames.map((frame) => `eq(n,${frame})`).join('+')}'`);
  const difference = (one: Uint8Array, other: Uint8Array) =>
    one.reduce((sum, grey, at) => sum + Number(grey > WHITE !== (other[at] ?? 0) > WHITE), 0);
  return shown.map((picture) => {
    const differences = drawn.map((candidate) => difference(picture, candidate));
    return differences.indexOf(Math.min(...differences));
  });
}

/** Reads which number a countdown shows in a recording: draws all numbers itself and compares the pictures. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { fontForFilter, resolveFontFile } from '../../desktop/media/delay/cards/countdown.ts';

const run = promisify(execFile);
const [WIDTH, HEIGHT] = [480, 70];
const TEXT_TOP = 0.78;
const DIGITS = `crop=${WIDTH}:${HEIGHT}:(iw-${WIDTH})/2:ih*${TEXT_TOP}-5,format=gray`;
const WHITE = 170;

/** The part of the picture with the countdown, for each frame that `filter` selects. */
async function textsOf(input: readonly string[], filter: string, cwd?: string): Promise<Uint8Array[]> {
  // The tests on Windows use an older ffmpeg, which has another name for this option.
  const asTheyCome = [process.platform === 'win32' ? '-vsync' : '-fps_mode', 'passthrough'];
  const output = [...asTheyCome, '-f', 'rawvideo', 'pipe:1'];
  const args = ['-v', 'error', '-nostdin', ...input, '-vf', `${filter},${DIGITS}`, ...output];
  const { stdout } = await run('ffmpeg', args, { encoding: 'buffer', maxBuffer: 256 * 1024 * 1024, cwd });
  const bytes = WIDTH * HEIGHT;
  return Array.from({ length: stdout.length / bytes }, (_, at) => stdout.subarray(at * bytes, (at + 1) * bytes));
}

/** The seconds that the countdown shows in each of the given frames. */
export async function readCountdown(
  file: string,
  frames: readonly number[],
  font = resolveFontFile() ?? '',
): Promise<number[]> {
  const text = String.raw`back in 0\:%{eif\:n\:d\:2}`;
  const { fontFile, cwd } = fontForFilter(font);
  const place = `fontsize=60:fontcolor=white:x=(w-text_w)/2:y=h*${TEXT_TOP}`;
  const drawn = await textsOf(
    ['-f', 'lavfi', '-t', '60', '-i', 'color=black:size=1280x720:rate=1'],
    `drawtext=fontfile=${fontFile}:text='${text}':${place}`,
    cwd,
  );
  const shown = await textsOf(['-i', file], `select='${frames.map((frame) => `eq(n,${frame})`).join('+')}'`);
  const difference = (one: Uint8Array, other: Uint8Array) =>
    one.reduce((sum, grey, at) => sum + Number(grey > WHITE !== (other[at] ?? 0) > WHITE), 0);
  return shown.map((picture) => {
    const differences = drawn.map((candidate) => difference(picture, candidate));
    return differences.indexOf(Math.min(...differences));
  });
}

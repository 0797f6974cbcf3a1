/** Reads which colours the frames of a recording or a live stream show. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { Sink } from '../../dev/sinks/sink.ts';
import '../obs/draw.ts';

const run = promisify(execFile);
/** Each area of a frame counts as its average colour. */
const GRID = { columns: 16, rows: 9 };

export type Colour = 'black' | 'red' | 'green' | 'blue' | 'yellow' | 'cyan' | 'magenta' | 'other';

export interface Frame {
  /** `x` and `y` go from 0 (left, top) to 1 (right, bottom). */
  readonly at: (x: number, y: number) => Colour;
}

export async function readFrames(source: string, args: readonly string[] = []): Promise<Frame[]> {
  const scale = `scale=${GRID.columns}:${GRID.rows}:flags=area`;
  const output = ['-vf', scale, '-fps_mode', 'passthrough', '-f', 'rawvideo', '-pix_fmt', 'rgb24', 'pipe:1'];
  const { stdout } = await run('ffmpeg', ['-v', 'error', '-nostdin', ...args, '-i', source, '-an', ...output], {
    encoding: 'buffer',
    maxBuffer: 64 * 1024 * 1024,
    timeout: 30_000,
  });
  const size = GRID.columns * GRID.rows * 3;
  return Array.from({ length: Math.floor(stdout.length / size) }, (_, frame) => ({
    at(x, y) {
      const cell = Math.floor(y * GRID.rows) * GRID.columns + Math.floor(x * GRID.columns);
      const offset = frame * size + cell * 3;
      return nameOf([...stdout.subarray(offset, offset + 3)]);
    },
  }));
}

/** What viewers of the platform see now. */
export async function frameAt({ port, latest }: Sink): Promise<Frame | undefined> {
  // Without `-fpsprobesize 0`, ffmpeg would read on for more than a second to find out the frame rate.
  return (await readFrames(`rtmp://127.0.0.1:${port}${latest?.path}`, ['-fpsprobesize', '0', '-t', '0.5'])).at(-1);
}

/** Red, green and blue count if they are at least 60 % as bright as the brightest of them. */
function nameOf(rgb: readonly number[]): Colour {
  const brightest = Math.max(...rgb);
  if (brightest < 40) return 'black';
  const bits = rgb.map((value) => (value >= brightest * 0.6 ? '1' : '0')).join('');
  const names: Record<string, Colour> = {
    '100': 'red',
    '010': 'green',
    '001': 'blue',
    '110': 'yellow',
    '011': 'cyan',
    '101': 'magenta',
  };
  return names[bits] ?? 'other';
}

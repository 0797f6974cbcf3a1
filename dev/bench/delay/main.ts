/**
 * Measures the stream delay with an hour of program in its buffer, which it fills by a clock of its own: what that costs,
 * and how long a cut to one minute and a removal hold up the thread that carries every frame.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { DelayPipe } from '#shared/irl/delay/delay-pipe.ts';
import { BackgroundFiles } from '../../../desktop/media/delay/chunk-files.ts';
import { DiskDelaySpool } from '../../../desktop/media/delay/disk-spool.ts';

const HOUR_SEC = 3600;
const FPS = 30;
const KEYFRAME_EVERY = 2 * FPS;
const CONFIRMED = { jumpCutConfirmed: true };

const root = mkdtempSync(join(tmpdir(), 'delay-bench-'));
process.on('exit', () => rmSync(root, { recursive: true }));

/** The real files; the program waits for the drive, because an hour goes by in seconds. */
class WatchedFiles extends BackgroundFiles {
  #latest: { file: string; bytes: number } | undefined;

  override write(file: string, bytes: Uint8Array): void {
    super.write(file, bytes);
    this.#latest = { file, bytes: bytes.length };
  }

  async written(): Promise<void> {
    const { file, bytes } = this.#latest ?? {};
    while (file && statSync(file, { throwIfNoEntry: false })?.size !== bytes) await sleep(1);
    this.#latest = undefined;
  }
}

async function measure(mbps: number): Promise<void> {
  let now = 0;
  let frame = 0;
  const files = new WatchedFiles();
  const spool = new DiskDelaySpool({ root, files, maxBytes: Infinity });
  const picture = (first: number) => new Uint8Array((mbps * 1e6) / 8 / FPS).fill(first, 0, 1).fill(1, 1, 2);
  const [keyframe, between] = [picture(0x17), picture(0x27)];
  const card = [{ kind: 'video', payload: Uint8Array.of(0x17, 1), timestamp: 0 } as const];
  const pipe = new DelayPipe({ onOutput: () => {}, spool, cardTags: card, now: () => now, host: 'desktop' });
  const play = async (seconds: number) => {
    for (const end = frame + seconds * FPS; frame < end; frame++) {
      now = (frame * 1000) / FPS;
      pipe.push({ kind: 'video', payload: frame % KEYFRAME_EVERY === 0 ? keyframe : between, timestamp: now });
      pipe.tick();
      if (frame % KEYFRAME_EVERY === 0) await files.written();
    }
  };

  const before = process.memoryUsage().rss;
  const cpuBefore = process.cpuUsage();
  pipe.setTarget(HOUR_SEC);
  await play(HOUR_SEC + 10);
  const { user, system } = process.cpuUsage(cpuBefore);
  const { phase, activeSec, bufferedBytes } = pipe.state();
  print(`${mbps} Mbit/s`, `${phase}, ${activeSec} s and ${(bufferedBytes / 1e9).toFixed(1)} GB held`);
  print('  processor, for a second of program', `${((user + system) / 1000 / HOUR_SEC).toFixed(2)} ms`);
  print('  memory', `${Math.round((process.memoryUsage().rss - before) / 1e6)} MB more`);
  print('  cut to one minute', `${timed(() => pipe.setTarget(60, CONFIRMED)).toFixed(1)} ms`);
  await play(10);
  pipe.setTarget(HOUR_SEC);
  await play(HOUR_SEC);
  print('  removal', `${timed(() => pipe.setTarget(0, CONFIRMED)).toFixed(1)} ms`);
  pipe.stop();
}

function timed(run: () => void): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}

function print(title: string, result: string): void {
  process.stdout.write(`${title.padEnd(38)}${result}\n`);
}

for (const mbps of process.argv.includes('--quick') ? [8] : [8, 50]) await measure(mbps);

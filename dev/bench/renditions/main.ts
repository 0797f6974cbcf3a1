/**
 * Measures what it costs to send a video to six platforms in three sizes. Compares the app, which encodes each smaller
 * size once, with one encoder for each platform.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { startFfmpeg, type Ffmpeg, type FfmpegOptions } from '#platform/os/ffmpeg.ts';
import { ffmpegPath } from '#platform/os/ffmpeg-path.ts';
import { RtmpServer } from '#platform/rtmp/index.ts';
import { defaultBitrateKbps } from '#shared/streaming/rendition-plan.ts';
import { buildDestArgs } from '../../../desktop/media/fan-out/dest-args.ts';
import { createRenditions } from '../../../desktop/media/fan-out/renditions.ts';
import { buildRenditionArgs } from '../../../desktop/media/fan-out/transcode-args.ts';
import { sum } from '../support/measure.ts';
import { cpuSeconds, residentMegabytes } from '../support/process-cost.ts';
import { own } from '../support/processes.ts';

const FPS = 60;
const SIZES = ['1920x1080', '1280x720', '854x480'];
const DESTINATIONS = [...SIZES, ...SIZES].map((resolution, id) => ({ id, resolution }));
const WARM_UP_MS = 4000;
const MEASURE_MS = 8000;

const print = (line: string) => process.stdout.write(`${line}\n`);
// So that the terminal shows only the results.
for (const method of ['log', 'warn', 'error'] as const) console[method] = () => {};

const server = new RtmpServer({ host: '127.0.0.1', port: 0 });
/** How many pictures the server has received, by the path of their stream. */
const frames = new Map<string, number>();
server.on('prePublish', (id, path) => {
  server.getSession(id)?.tap(({ kind }) => kind === 'video' && frames.set(path, (frames.get(path) ?? 0) + 1));
});
await server.listen();
const address = (path: string) => `rtmp://127.0.0.1:${server.port}${path}`;
const masterUrl = address('/mixed/1');

/** The process id of each ffmpeg, by the path to which it publishes. */
const running = new Map<string, number>();
function start(options: FfmpegOptions): Ffmpeg {
  const path = new URL(options.args.at(-1) ?? '').pathname;
  const ffmpeg = startFfmpeg({
    ...options,
    onExit(exit) {
      running.delete(path);
      options.onExit(exit);
    },
  });
  if (ffmpeg.pid) running.set(path, ffmpeg.pid);
  return ffmpeg;
}

/** Publishes ten seconds in a loop, encoded once, which takes hardly any processor time. */
async function publishProgram(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'vesk-bench-'));
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'program.flv');
  const picture = `-f lavfi -i testsrc2=size=1920x1080:rate=${FPS},noise=alls=12:allf=t -f lavfi -i sine=sample_rate=48000`;
  const encode = `-t 10 -c:v libx264 -preset veryfast -pix_fmt yuv420p -b:v 9000k -g ${2 * FPS} -c:a aac`;
  const run = (args: string) =>
    own(spawn(ffmpegPath(), ['-v', 'error', '-nostdin', ...args.split(' ')], { stdio: 'ignore' }));
  await once(run(`${picture} ${encode} ${file}`), 'exit');
  const published = once(server, 'prePublish');
  run(`-re -stream_loop -1 -i ${file} -c copy -f flv ${masterUrl}`);
  await published;
}

const onExit = () => {};
const endAll = (ffmpegs: readonly Ffmpeg[]) => ffmpegs.forEach((ffmpeg) => ffmpeg.quit({ killAfterMs: 800 }));

/** As the app does it: each smaller size is encoded once, for all platforms that want it. */
function shareCopies(): () => void {
  const renditions = createRenditions({ emitStatus: () => {}, startFfmpeg: start });
  const resolvedKey = { serverUrl: '', streamKey: '' };
  const destinations = DESTINATIONS.map((destination) => ({ ...destination, resolvedKey }));
  const sources = renditions.serve(destinations, masterUrl, { width: 1920, height: 1080 });
  const sending = DESTINATIONS.map(({ id }) => {
    const sourceUrl = sources.get(String(id)) ?? masterUrl;
    return start({ args: buildDestArgs({ sourceUrl, url: address(`/platform/${id}`), multitrack: false }), onExit });
  });
  return () => {
    endAll(sending);
    renditions.stopAll();
  };
}

function encodeForEach(): () => void {
  const sending = DESTINATIONS.map(({ id, resolution }) => {
    const [width = 0, height = 0] = resolution.split('x').map(Number);
    const picture = { width, height, codec: 'h264', bitrateKbps: defaultBitrateKbps(height) };
    return start({ args: buildRenditionArgs({ ...picture, masterUrl, outUrl: address(`/platform/${id}`) }), onExit });
  });
  return () => endAll(sending);
}

interface Cost {
  /** Needed to encode every frame in time. */
  readonly cores: number;
  readonly megabytes: number;
}

async function measure(begin: () => () => void): Promise<Cost> {
  const end = begin();
  await sleep(WARM_UP_MS);
  const used = () => [...running].map(([path, pid]) => ({ path, cpu: cpuSeconds(pid), frames: frames.get(path) ?? 0 }));
  const before = new Map(used().map((row) => [row.path, row]));
  await sleep(MEASURE_MS);
  // The processor time per frame counts: a busy machine encodes fewer frames, but needs the same time for each.
  const cores = used().map(({ path, cpu, frames: count }) => {
    const first = before.get(path);
    return first ? ((cpu - first.cpu) * FPS) / (count - first.frames) : NaN;
  });
  const memory = [...running.values()].map(residentMegabytes);
  end();
  while (running.size > 0) await sleep(50);
  return { cores: sum(cores), megabytes: sum(memory) };
}

await publishProgram();
const shared = await measure(shareCopies);
const separate = await measure(encodeForEach);
print('1080p60 to six destinations, two each at 1080p, 720p and 480p');
print(`${'cores'.padStart(32)}${'memory, MB'.padStart(12)}`);
const rows: [string, Cost][] = [
  ['one copy for each size', shared],
  ['an encode for each', separate],
  ['ratio', { cores: shared.cores / separate.cores, megabytes: shared.megabytes / separate.megabytes }],
];
for (const [name, { cores, megabytes }] of rows) {
  print(name.padEnd(24) + cores.toFixed(2).padStart(8) + megabytes.toFixed(megabytes < 10 ? 2 : 0).padStart(12));
}
process.exit();

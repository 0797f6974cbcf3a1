/**
 * Measures how long the studio takes from its start to the first picture, compared with an OBS that starts without the
 * app. Also measures how long the start blocks the app, and how much processor time the app needs while OBS idles.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { killProcessTree } from '#platform/os/process-tree.ts';
import { obsExePath } from '../../../desktop/main/managed-obs/install/install.ts';
import { startStudio, type LaunchWorld } from '../../../desktop/main/managed-obs/launch/start-studio.ts';
import { apiFetchTo } from '../../../test/support/api-fetch.ts';
import { camera, native, sceneOf, text } from '../../../test/studio/scenes.ts';
import { createLaunchWorld } from '../../obs/launch-world.ts';
import { startService } from '../../service/service.ts';
import { startSink } from '../../sinks/sink.ts';
import { median } from '../support/measure.ts';
import { cpuSeconds } from '../support/process-cost.ts';
import { idle, next, playRole, start, stop } from '../support/processes.ts';

const ROUNDS = 9;
const SETTLE_MS = 20_000;
const IDLE_MS = 40_000;
/** What an OBS without the app needs to stream. It creates all other files itself. */
const PROFILE = ['basic', 'global.ini', 'user.ini'];

interface Outside {
  readonly serviceUrl: string;
  readonly publishUrl: string;
}

await playRole({ outside, idle }, measure);

/** Runs the stand-ins, and reports when the first picture of each stream from OBS arrives. */
async function outside(): Promise<void> {
  const [service, sink] = [await startService(), await startSink()];
  service.state.studioKey = { host: '127.0.0.1', rtmpPort: 9, studioKey: 'bench' };
  service.state.scenes = [
    sceneOf(1, [camera(), text('t', '#ff0000', { x: 960, w: 960, h: 540 })]),
    sceneOf(2, [native('w', 'window_capture'), camera()]),
  ];
  let shown = 0;
  setInterval(() => {
    if (sink.streams.length === shown || !sink.isReceiving) return;
    shown = sink.streams.length;
    process.send!('picture');
  }, 2);
  process.send!({ serviceUrl: service.url, publishUrl: `rtmp://127.0.0.1:${sink.port}/irl/A` } satisfies Outside);
}

async function measure(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'vesk-bench-'));
  const { child, report } = await start<Outside>('outside');
  const say = console.log;
  console.log = () => undefined;
  const world = await createLaunchWorld(folder, report.serviceUrl);
  const config = join(world.install.baseDir, 'config');
  const saved = join(folder, 'saved');
  const clear = () => rmSync(config, { recursive: true, force: true });
  const blocks: number[] = [];
  const studio = async () => {
    const { time, longestBlock } = await timeStudio(child, report, world);
    blocks.push(longestBlock);
    return time;
  };
  const bare = () => timeBareObs(child, obsExePath(world.install.baseDir));

  // Comes first, because later Node would also need processor time to free the memory of the other measurements.
  const [app, nothing] = await measureIdle(report, world);
  const percent = (share: number) => `${(100 * share).toFixed(3)} %`;
  say(`The app with an idle studio uses ${percent(app)} of a core, a program that does nothing ${percent(nothing)}`);
  for (const name of PROFILE) cpSync(join(config, 'obs-studio', name), join(saved, name), { recursive: true });
  const restore = () => {
    clear();
    cpSync(saved, join(config, 'obs-studio'), { recursive: true });
  };
  const keep = () => undefined;
  say('From the start to the first picture, median in ms: studio / bare OBS = ratio');
  for (const [name, beforeStudio, beforeBare] of [
    ['empty user data', clear, restore],
    ['kept user data', keep, keep],
  ] as const) {
    const times: [studio: number[], bare: number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round++) {
      beforeStudio();
      times[0].push(await studio());
      beforeBare();
      times[1].push(await bare());
    }
    const [ours, theirs] = times.map(median) as [number, number];
    say(`${name.padEnd(16)} ${ours.toFixed(0)} / ${theirs.toFixed(0)} = ${(ours / theirs).toFixed(2)}`);
  }

  say(
    `The longest time for which a start blocks the app: median ${median(blocks).toFixed(0)} ms, worst ${Math.max(...blocks).toFixed(0)} ms`,
  );
  await stop(child);
  rmSync(folder, { recursive: true, force: true });
}

/** While OBS idles, the share of a processor core that the app uses, without OBS, and that of an idle process. */
async function measureIdle(report: Outside, world: LaunchWorld): Promise<[ours: number, nothing: number]> {
  const studio = await startStudio(inputsOf(report), world);
  const { child } = await start('idle');
  await sleep(SETTLE_MS);
  const pids = [process.pid, child.pid ?? 0] as const;
  const before = pids.map(cpuSeconds);
  await sleep(IDLE_MS);
  const [ours = NaN, nothing = NaN] = pids.map((pid, index) => cpuSeconds(pid) - (before[index] ?? NaN));
  await Promise.all([studio.stop(), stop(child)]);
  return [ours / (IDLE_MS / 1000), nothing / (IDLE_MS / 1000)];
}

function inputsOf({ serviceUrl, publishUrl }: Outside) {
  const video = { width: 1280, height: 720, fps: 30 };
  return { apiFetch: apiFetchTo(serviceUrl), publishUrl, password: 'bench-password', video };
}

async function timeStudio(ingest: ChildProcess, report: Outside, world: LaunchWorld) {
  // More frequent checks would slow the start down.
  const loop = monitorEventLoopDelay({ resolution: 10 });
  loop.enable();
  const begin = performance.now();
  const picture = next(ingest).then(() => performance.now() - begin);
  const studio = await startStudio(inputsOf(report), world);
  loop.disable();
  const time = await picture;
  await studio.stop();
  return { time, longestBlock: loop.max / 1e6 };
}

async function timeBareObs(ingest: ChildProcess, program: string): Promise<number> {
  const begin = performance.now();
  const picture = next(ingest).then(() => performance.now() - begin);
  const args = ['--portable', '--multi', '--disable-shutdown-check', '--startstreaming'];
  const obs = spawn(program, args, { cwd: dirname(program), stdio: 'ignore', detached: true });
  const time = await picture;
  await Promise.all([once(obs, 'exit'), killProcessTree(obs.pid ?? 0)]);
  return time;
}

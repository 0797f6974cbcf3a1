/**
 * Measures how long it takes from the press of Go Live until a platform gets the first picture, compared with a plain
 * ffmpeg that starts to send the same picture at the same moment.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createChromiumShell } from '#platform/shell/chromium/shell.ts';
import { recordOf } from '#shared/outside-data.ts';
import { startApp } from '../../../desktop/main/main.ts';
import { freePort } from '../../../test/support/free-port.ts';
import { platformsAt } from '../../../test/support/platforms.ts';
import { installObs } from '../../obs/install.ts';
import { demoScenes } from '../../service/demo-scenes.ts';
import { startService } from '../../service/service.ts';
import { type Sink, startSink } from '../../sinks/sink.ts';
import { median } from '../support/measure.ts';
import { playRole, start, stop } from '../support/processes.ts';

const ROUNDS = 15;
/** After this pause, the broadcast of the last measurement has ended completely. */
const PAUSE_MS = 2000;
const KEY_FRAMES_MS = 2000;

interface Outside {
  readonly serviceUrl: string;
  readonly barePort: number;
}

await playRole({ outside }, measure);

/** Runs the stand-ins, and reports when the first picture of each broadcast arrives. */
async function outside(): Promise<void> {
  const [service, platform, bare] = [await startService(), await startSink(), await startSink()];
  Object.assign(service.state, {
    destinations: platformsAt([platform]),
    scenes: demoScenes,
    studioKey: { host: '127.0.0.1', rtmpPort: 9, studioKey: 'bench' },
    relayStatus: { enabled: false, shared: { width: 1280, height: 720, fps: 30 } },
  });
  const tell = (who: keyof Times, sink: Sink) => {
    let shown = 0;
    return () => {
      if (sink.streams.length === shown || !sink.isReceiving) return;
      shown = sink.streams.length;
      process.send!({ who, at: sink.latest?.pictureTimes[0] });
    };
  };
  const looks = [tell('app', platform), tell('bare', bare)];
  setInterval(() => looks.forEach((look) => look()), 2);
  process.send!({ serviceUrl: service.url, barePort: bare.port } satisfies Outside);
}

interface Times {
  readonly app: number;
  readonly bare: number;
}

async function measure(): Promise<void> {
  const { child, report } = await start<Outside>('outside');
  const folder = mkdtempSync(join(tmpdir(), 'vesk-bench-'));
  installObs(join(folder, 'obs'));
  const rtmpPort = await freePort();
  Object.assign(process, { resourcesPath: folder });
  Object.assign(process.env, {
    APPDATA: folder,
    HOME: folder,
    RERUDUDI_AUTOUPDATE: '0',
    RERUDUDI_API_BASE_URL: report.serviceUrl,
    RERUDUDI_RTMP_PORT: String(rtmpPort),
    RERUDUDI_FLV_PORT: String(await freePort()),
    VESK_OBS_PORT: String(await freePort()),
  });
  const say = console.log;
  let endProcess = () => {};
  const hasQuit = new Promise<void>((resolve) => (endProcess = resolve));
  const shell = createChromiumShell({ userDataDir: folder, version: '0.0.1', endProcess: () => endProcess() });
  await startApp(shell, { canClickTray: true });
  console.log = () => undefined;

  const ask = (expression: string) => shell.windows.all().at(-1)?.evaluate(expression);
  while (recordOf(await Promise.resolve(ask('zorv.desktop.state()')).catch(() => ({}))).studioState !== 'warm') {
    await sleep(500);
  }
  const rounds: Times[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // The wait for the next key frame varies from round to round, as for real streamers.
    await sleep(PAUSE_MS + (round / ROUNDS) * KEY_FRAMES_MS);
    const begin = Date.now();
    const times: Record<string, number> = {};
    const address = 'rtmp://127.0.0.1';
    const copy = `-v error -i ${address}:${rtmpPort}/mixed/1 -c copy -f flv ${address}:${report.barePort}/live/copy`;
    const bare = spawn('ffmpeg', copy.split(' '), { stdio: 'ignore' });
    void ask('zorv.golive.start()');
    while (Object.keys(times).length < 2) {
      const [{ who, at }] = (await once(child, 'message')) as [{ who: string; at: number }];
      times[who] = at - begin;
    }
    rounds.push(times as unknown as Times);
    bare.kill('SIGINT');
    await ask('zorv.golive.stop()');
  }
  const [ours, theirs] = [median(rounds.map(({ app }) => app)), median(rounds.map(({ bare }) => bare))];
  say('From Go Live to the first picture at a platform, median in ms: app / bare ffmpeg = ratio');
  say(`${ours} / ${theirs} = ${(ours / theirs).toFixed(2)}`);
  shell.app.quit();
  await hasQuit;
  await stop(child);
  rmSync(folder, { recursive: true, force: true });
  process.exit();
}

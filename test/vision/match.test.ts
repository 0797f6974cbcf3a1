/** The page in the hidden window watches a drawn game in the real OBS, and the service hears how the match went. */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { nothingInstalled } from '../../desktop/main/game-state/steam/cfg-installer.ts';
import { createGameStateSupervisor } from '../../desktop/main/game-state/supervisor.ts';
import { createLiveObs, type LiveObs } from '../../desktop/main/managed-obs/live/live-obs.ts';
import type { ObsClient } from '../../desktop/main/managed-obs/connection/obs-client.ts';
import { createVision } from '../../desktop/main/vision/index.ts';
import { createServicePages } from '../../desktop/main/windows/service-window.ts';
import type { ChromiumWindow } from '../../desktop/platform/shell/chromium/window.ts';
import { drawnPack, drawWords, PICTURE, playArgs } from '../../dev/games/game-picture.ts';
import { layWindows } from '../../dev/games/windows.ts';
import { startService, type Service } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { readConfig } from '#platform/os/config.ts';
import { recordOf } from '#shared/outside-data.ts';
import { createTestShell } from '../shell/start-shell.ts';
import { prepareStudio } from '../studio/start-studio.ts';
import { text, sceneOf } from '../studio/scenes.ts';
import { apiFetchTo } from '../support/api-fetch.ts';
import { START } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

/** Of the drawn minute: "VICTORY" begins to fade in after a second, then come "FACTORY" and "HISTORY". */
const SCENES = 'between(t,2,8)+between(t,27,33)+between(t,51,59)';
const LOOP_MS = 20_000;

async function drawGame(folder: string, words: string): Promise<string> {
  const run = (args: string[]) => promisify(execFile)('ffmpeg', args);
  const { fps } = PICTURE;
  const [minute, game] = [join(folder, 'minute.mp4'), join(folder, 'game.mp4')];
  await run([
    ...playArgs({ words, ground: 'life', seconds: 60, squash: 0.9 }),
    '-r',
    String(fps),
    '-crf',
    '18',
    minute,
  ]);
  await run([
    '-v',
    'error',
    '-i',
    minute,
    '-vf',
    `select='${SCENES}',setpts=N/${fps}/TB,scale=1920:1080`,
    '-crf',
    '18',
    game,
  ]);
  return game;
}

interface Studio {
  readonly ws: Pick<ObsClient, 'request'>;
  readonly obs: Pick<LiveObs, 'screenshot'>;
}

async function openVision(service: Service, { ws, obs }: Studio) {
  const shell = createTestShell();
  await shell.app.whenReady();
  const quit = new AbortController();
  const shots: unknown[] = [];
  const vision = createVision({
    openServicePage: createServicePages({
      ...shell,
      config: readConfig([], { RERUDUDI_API_BASE_URL: service.url }),
      icon: '',
      bridgeScript: fileURLToPath(new URL('../../dist/pages/zorv.cjs', import.meta.url)),
    }),
    account: { chatlogAccountId: async () => '42', lastAccountId: () => '42' },
    runningObs: () => ws,
    ingestVisionReading: (reading) => supervisor.ingestVisionReading(reading),
    quitting: quit.signal,
  });
  const pc = layWindows(temporaryFolder());
  const port = await freePort();
  const supervisor = createGameStateSupervisor({
    ...vision,
    post: (path, body) => apiFetchTo(service.url)(path, { method: 'POST', body }),
    preferences: { readPrefs: () => ({ adsGameState: { token: 'a', port } }), writePref: () => {} },
    setUpSteamGames: async () => ({ cs2: nothingInstalled('cs2'), dota2: nothingInstalled('dota2') }),
    platform: 'win32',
    env: pc.env,
  });
  shell.windows.handle('vision:reading', vision.handlers['vision:reading']);
  shell.windows.handle('obs.live.screenshot', (wanted) => {
    shots.push(recordOf(wanted).name);
    return obs.screenshot(recordOf(wanted));
  });
  onTestFinished(async () => {
    quit.abort();
    await supervisor.stop();
    await shell.end();
  });
  return { vision, supervisor, pc, shots, window: () => shell.windows.all()[0] as ChromiumWindow };
}

test('OBS shows the end of a match, and the service hears of it once', { timeout: 150_000 }, async () => {
  const folder = temporaryFolder();
  const words = await drawWords(folder);
  const game = await drawGame(folder, words);
  const { service, start } = await prepareStudio();
  service.state.packs.set('apex', await drawnPack(words));
  service.state.scenes = [sceneOf(1, [text('t', '#ff0000', { w: 20, h: 20 })])];
  const sink = await startSink();
  onTestFinished(() => sink.kill());
  const { ws } = await start({
    publishUrl: `rtmp://127.0.0.1:${sink.port}/irl/A`,
    video: { width: 1920, height: 1080, fps: 30 },
  });
  const obs = createLiveObs(ws);
  const sceneName = await obs.currentProgramScene();
  const capture = (name: string, overrides: object) =>
    obs.addInput({ sceneName, inputKind: 'game_capture', name, overrides });
  expect(await capture('Apex', {})).toMatchObject({ ok: true });

  const { supervisor, pc, shots, window } = await openVision(service, { ws, obs });
  const process = pc.run('r5apex.exe');
  onTestFinished(() => void process.kill());
  await supervisor.start();
  await eventually(() => shots.at(-1) === 'Apex', START);

  const startedAt = Date.now();
  await obs.setInputSettings('Apex', { video: game });
  const reported = () => service.requests.filter(({ body }) => recordOf(body).event === 'match_end');
  const end = await eventually(() => reported()[0] ?? false, { timeoutMs: 10_000 });
  expect(end.body).toMatchObject({ game: 'apex', state: 'post_match', source: 'vision', packVersion: 1 });
  // The banner comes after a second, and OBS takes up to two to open the video.
  expect(end.at - startedAt).toBeGreaterThan(1000);
  expect(end.at - startedAt).toBeLessThan(6000);
  await eventually(() => Date.now() - startedAt > LOOP_MS - 1000, { timeoutMs: LOOP_MS });
  expect(supervisor.status().vision).toMatchObject({ slug: 'apex', readings: 1, refused: 0 });

  console.log(`reported after ${end.at - startedAt} ms, at ${shots.length / 20} pictures a second`);

  // With two game captures nobody knows which one it is: the new page watches the program.
  await capture('Another game', { width: 20, height: 20 });
  await window().crashPage();
  await eventually(() => shots.at(-1) === undefined, START);
  await eventually(() => supervisor.status().vision.readings === 2, { timeoutMs: 2 * LOOP_MS });
});

test('a lost page comes back, and one that missed the end of the game rests', { timeout: 90_000 }, async () => {
  const service = await startService();
  onTestFinished(() => service.close());
  service.state.packs.set('apex', await drawnPack(await drawWords(temporaryFolder())));
  const { vision, shots, window } = await openVision(service, {
    ws: { request: async () => ({ inputs: [] }) },
    obs: { screenshot: async () => ({ ok: false, error: 'no_image' }) },
  });
  const watch = () => {
    vision.ensureVisionWindow();
    vision.sendVisionStatus({ slug: 'apex', standDown: false });
  };
  const isWatched = async () => {
    const { length } = shots;
    await eventually(() => shots.length > length + 2, START);
  };
  watch();
  await isWatched();
  await window().crashPage();
  await eventually(() => vision.visionWindowStatus().recreatedAt > 0);
  await isWatched();
  await window().crashPage();
  await eventually(() => !vision.visionWindowStatus().alive);
  watch();
  // The game is closed before the page is there.
  vision.sendVisionStatus({ slug: '', standDown: true });
  const { length } = shots;
  await eventually(async () => (await window().evaluate('document.readyState')) === 'complete', START);
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(shots.length - length).toBeLessThanOrEqual(1);
});

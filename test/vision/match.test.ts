/** The hidden window watches a drawn game through pictures as OBS gives them, and the service hears how the match went. */
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { nothingInstalled } from '../../desktop/main/game-state/steam/cfg-installer.ts';
import { createGameStateSupervisor } from '../../desktop/main/game-state/supervisor.ts';
import { createVision } from '../../desktop/main/vision/index.ts';
import { createServicePages } from '../../desktop/main/windows/service-window.ts';
import type { ChromiumWindow } from '../../desktop/platform/shell/chromium/window.ts';
import { drawnPack, drawWords, PICTURE, playArgs } from '../../dev/games/game-picture.ts';
import { layWindows } from '../../dev/games/windows.ts';
import { startService } from '../../dev/service/service.ts';
import { readConfig } from '#platform/os/config.ts';
import { recordOf } from '#shared/outside-data.ts';
import { createTestShell } from '../shell/start-shell.ts';
import { START } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

/** Seconds of the drawn minute: "VICTORY", "FACTORY" and "HISTORY". */
const SCENES = [
  [2, 8],
  [27, 33],
  [51, 57],
] as const;

/** Answers the picture that the game shows so many seconds after its start; the last one stays. */
async function drawGame(folder: string, words: string) {
  const { fps } = PICTURE;
  const play = playArgs({ words, ground: 'life', seconds: 60, squash: 0.9 });
  await promisify(execFile)('ffmpeg', [...play, '-r', String(fps), '-q:v', '4', join(folder, 'frame-%d.jpg')]);
  const shown = SCENES.flatMap(([from, to]) =>
    Array.from({ length: (to - from) * fps }, (_, at) => from * fps + at + 1),
  );
  return (second: number) => {
    const frame = shown[Math.floor(Math.max(second, 0) * fps)] ?? shown.at(-1);
    return `data:image/jpg;base64,${readFileSync(join(folder, `frame-${frame}.jpg`), 'base64')}`;
  };
}

async function openVision() {
  const folder = temporaryFolder();
  const words = await drawWords(folder);
  const [pictureAt, service, shell] = [await drawGame(folder, words), await startService(), createTestShell()];
  service.state.packs.set('apex', await drawnPack(words));
  await shell.app.whenReady();
  const quit = new AbortController();
  const pc = layWindows(folder);
  const port = await freePort();
  const shots: unknown[] = [];
  let startedAt = Infinity;

  const vision = createVision({
    openServicePage: createServicePages({
      ...shell,
      config: readConfig([], { RERUDUDI_API_BASE_URL: service.url }),
      icon: '',
      bridgeScript: fileURLToPath(new URL('../../dist/pages/zorv.cjs', import.meta.url)),
    }),
    account: { chatlogAccountId: async () => '42', lastAccountId: () => '42' },
    runningObs: () => ({ request: async () => ({ inputs: [{ inputName: 'Apex', inputKind: 'game_capture' }] }) }),
    ingestVisionReading: (reading) => supervisor.ingestVisionReading(reading),
    quitting: quit.signal,
  });
  const supervisor = createGameStateSupervisor({
    ...vision,
    async post(path, body) {
      const response = await fetch(service.url + path, { method: 'POST', body: JSON.stringify(body) });
      return { ok: response.ok, status: response.status, data: await response.json() };
    },
    preferences: { readPrefs: () => ({ adsGameState: { token: 'a', port } }), writePref: () => {} },
    setUpSteamGames: async () => ({ cs2: nothingInstalled('cs2'), dota2: nothingInstalled('dota2') }),
    platform: 'win32',
    env: pc.env,
  });
  shell.windows.handle('vision:reading', vision.handlers['vision:reading']);
  shell.windows.handle('obs.live.screenshot', (wanted) => {
    shots.push(recordOf(wanted).name);
    return { ok: true, dataUri: pictureAt((Date.now() - startedAt) / 1000) };
  });
  onTestFinished(async () => {
    quit.abort();
    await supervisor.stop();
    await shell.end();
    await service.close();
  });
  return {
    vision,
    supervisor,
    service,
    pc,
    shots,
    startMatch: () => (startedAt = Date.now()),
    window: () => shell.windows.all()[0] as ChromiumWindow,
  };
}

test('the end of a match is reported once, and no other word is taken for it', { timeout: 90_000 }, async () => {
  const { supervisor, service, pc, shots, startMatch } = await openVision();
  const game = pc.run('r5apex.exe');
  onTestFinished(() => void game.kill());
  void supervisor.start();
  await eventually(() => shots.includes('Apex'), START);

  const startedAt = startMatch();
  const ends = () =>
    service.requests.filter(({ path, body }) => path.endsWith('/game-state') && recordOf(body).event === 'match_end');
  const end = await eventually(() => ends()[0] ?? false, { timeoutMs: 10_000 });
  expect(end.body).toMatchObject({ game: 'apex', state: 'post_match', source: 'vision', packVersion: 1 });
  // "VICTORY" begins to fade in after a second.
  expect(end.at - startedAt).toBeGreaterThan(1000);
  expect(end.at - startedAt).toBeLessThan(4000);
  await eventually(() => Date.now() - startedAt > 18_000, { timeoutMs: 20_000 });
  expect(supervisor.status().vision).toMatchObject({ slug: 'apex', readings: 1, refused: 0 });
});

test('a lost page comes back, and one that missed the end of the game rests', { timeout: 90_000 }, async () => {
  const { vision, shots, window } = await openVision();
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

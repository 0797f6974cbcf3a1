/** The real OBS shows a video in place of a game. */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFailed, onTestFinished, test } from 'vitest';
import { drawnPack, drawWords, PICTURE, playArgs } from '../../dev/games/game-picture.ts';
import { layWindows } from '../../dev/games/windows.ts';
import { installObs } from '../../dev/obs/install.ts';
import { startService } from '../../dev/service/service.ts';
import { recordOf } from '#shared/outside-data.ts';
import '../obs/draw.ts';
import { sceneOf, text } from '../studio/scenes.ts';
import { STUDIO_KEY } from '../studio/start-studio.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

/** The parts of the test video that show the words "VICTORY", "FACTORY" and "HISTORY". */
const SCENES = 'between(t,2,8)+between(t,27,33)+between(t,51,59)';
const LOOP_MS = 20_000;
const SOME_LOOPS = { timeoutMs: 4 * LOOP_MS };

async function drawGame(folder: string, words: string): Promise<string> {
  const encode = (args: string[], file: string) =>
    promisify(execFile)('ffmpeg', [...args, '-preset', 'ultrafast', '-crf', '18', file]);
  const { fps } = PICTURE;
  const [minute, game] = [join(folder, 'minute.mp4'), join(folder, 'game.mp4')];
  const select = `select='${SCENES}',setpts=N/${fps}/TB,scale=1280:720`;
  const play = playArgs({ words, ground: 'life', seconds: 60, squash: 0.9 });
  await encode([...play, '-r', String(fps)], minute);
  await encode(['-v', 'error', '-i', minute, '-vf', select], game);
  return game;
}

async function startPlaying() {
  const folder = temporaryFolder();
  const words = await drawWords(folder);
  const game = await drawGame(folder, words);
  const service = await startService();
  onTestFinished(() => service.close());
  const { state } = service;
  state.packs.set('apex', await drawnPack(words));
  state.studioKey = { host: '127.0.0.1', rtmpPort: 9, studioKey: STUDIO_KEY };
  state.scenes = [sceneOf(1, [text('t', '#ff0000', { w: 20, h: 20 })])];
  state.relayStatus = { enabled: false, shared: { width: 1280, height: 720, fps: 30 } };
  const resources = temporaryFolder();
  installObs(join(resources, 'obs'));
  const pc = layWindows(folder);
  const env = { TEST_RESOURCES: resources, VESK_OBS_PORT: String(await freePort()), SystemRoot: join(folder, 'win') };
  const app = await startApp({ service, env });
  onTestFailed(() => console.error(app.log()));
  // The app looks for games after 25 s and only on Windows. Here it does so at once, and believes to be on Windows.
  await app.run(() => {
    const { setTimeout, process } = globalThis;
    const { platform } = process;
    const setPlatform = (value: string) => void Object.defineProperty(process, 'platform', { value });
    const onWindows = (run: () => void) => () => {
      setPlatform('win32');
      run();
      setTimeout(setPlatform, 0, platform);
    };
    const soon = (run: () => void, ms: number, ...args: []) =>
      ms === 25_000 ? setTimeout(onWindows(run), 0) : setTimeout(run, ms, ...args);
    Object.assign(globalThis, { setTimeout: soon });
  });
  /** Evaluates a JavaScript expression in the page of the main window. */
  const ask = (script: string) =>
    app.run(({ windows }, asked) => {
      const visible = windows.all().filter((window) => window.isVisible());
      return visible.at(-1)?.evaluate(asked);
    }, script);
  return { service, pc, game, app, ask };
}

test(
  'the service learns once that the match has ended when the picture in OBS shows the end',
  { timeout: 250_000 },
  async () => {
    const { service, pc, game, app, ask } = await startPlaying();
    await eventually(async () => expect(await ask('zorv.desktop.state()')).toMatchObject({ studioState: 'warm' }));
    const capture = (name: string, overrides = {}) =>
      ask(`zorv.obs.live.addInput(${JSON.stringify({ inputKind: 'game_capture', name, overrides })})`);
    expect(await capture('Apex', { width: 1280, height: 720 })).toMatchObject({ ok: true });
    const played = pc.run('r5apex.exe');
    onTestFinished(() => void played.kill());
    await eventually(() => app.log().includes('[vision] game capture source: "Apex"'));
    expect(await ask('zorv.vision.report({ gameSlug: "apex" })')).toEqual({ ok: false, reason: 'wrong_window' });

    await ask(`zorv.obs.live.setInputSettings({ inputName: 'Apex', settings: { video: ${JSON.stringify(game)} } })`);
    // Before OBS shows the video, the screenshot has a single colour and makes a much smaller file.
    const look = `zorv.obs.live.screenshot({ name: 'Apex', width: 64, height: 36, format: 'png' })`;
    await eventually(async () => String(recordOf(await ask(look)).dataUri).length > 2000);
    const startedAt = Date.now();
    const reported = () => service.requests.filter(({ body }) => recordOf(body).event === 'match_end');
    // The video plays in a loop, because a busy machine may miss the banner "VICTORY" at first.
    const end = await eventually(() => reported()[0] ?? false, SOME_LOOPS);
    expect(end.body).toMatchObject({ game: 'apex', state: 'post_match', source: 'vision', packVersion: 1 });
    // The video shows the banner after one second, and the app needs up to five screenshots to recognise it.
    const [took, shotFrom] = [(end.at - startedAt) % LOOP_MS, Date.now()];
    for (let shots = 0; shots < 5; shots++) await ask(look);
    const shotsMs = Date.now() - shotFrom;
    console.log(`reported ${took - 1000} ms after the banner, with ${shotsMs} ms for five pictures`);
    expect(took).toBeGreaterThan(1000);
    expect(took).toBeLessThan(1000 + 3000 + shotsMs);
    const readings = async () => recordOf(recordOf(await ask('zorv.gameState.status()')).vision).readings;
    await eventually(() => (Date.now() - startedAt) % LOOP_MS > LOOP_MS - 1000, { timeoutMs: LOOP_MS });
    expect(await readings()).toBe(1);

    // The app must still recognise the end of a match with a second game in OBS, and after a crash of its hidden page.
    await capture('Another game', { width: 20, height: 20 });
    await app.run(({ windows }) =>
      windows
        .all()
        .find((window) => !window.isVisible())
        ?.crashPage(),
    );
    await eventually(() => app.log().includes('none (2 candidates)'));
    await eventually(async () => (await readings()) === 2, SOME_LOOPS);

    await app.quit();
    expect(app.processes()).toEqual([]);
  },
);

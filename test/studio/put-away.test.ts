import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { recordOf } from '#shared/outside-data.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { readLoudness } from '../support/tones.ts';
import { isWarm, pidOf, remoteControl, startWithStudio } from './app-with-studio.ts';
import { readFrames } from './colours.ts';

const TONES = { elsewhere: 400, game: 1000, mic: 2500, call: 3100, music: 4000 };

const sounding = (name: string, tone: number) => ({ id: 'wasapi_input_capture', name, settings: { tone } });
const scene = (name: string, ...items: string[]) => {
  return {
    id: 'scene',
    name,
    settings: { items: items.map((item, index) => ({ name: item, id: index + 1, visible: true })) },
  };
};

/** Two collections of scenes for the streamer's own OBS. Each scene shows a colour of its own. */
function layCollections(folder: string): void {
  const profile = join(folder, 'obs-studio');
  const scenes = join(profile, 'basic/scenes');
  mkdirSync(scenes, { recursive: true });
  const lay = (name: string, current: string, sources: readonly object[]) => {
    const transition = { current_transition: 'Fade', transition_duration: 3000 };
    writeFileSync(
      join(scenes, `${name}.json`),
      JSON.stringify({ name, current_scene: current, ...transition, sources }),
    );
  };
  lay('Elsewhere', 'Room', [
    scene('Room', 'Cyan', 'Room mic'),
    { id: 'window_capture', name: 'Cyan', settings: {} },
    sounding('Room mic', TONES.elsewhere),
  ]);
  lay('Evening', 'Game', [
    scene('Game', 'Magenta', 'Game sound'),
    scene('Break', 'Red', 'Camera', 'Mic', 'Music', 'Clock', 'Call'),
    { id: 'monitor_capture', name: 'Magenta', settings: {} },
    { id: 'game_capture', name: 'Red', settings: {} },
    { id: 'dshow_input', name: 'Camera', settings: {} },
    { id: 'text_ft2_source_v2', name: 'Clock', settings: { text: '0' } },
    sounding('Game sound', TONES.game),
    sounding('Mic', TONES.mic),
    sounding('Call', TONES.call),
    sounding('Music', TONES.music),
  ]);
  writeFileSync(join(profile, 'global.ini'), '[Basic]\nSceneCollection=Elsewhere\nSceneCollectionFile=Elsewhere\n');
}

type Ask = Awaited<ReturnType<typeof remoteControl>>;

/** A text that changes every second makes the app save the scenes again and again. */
function startClock(ask: Ask): void {
  const clock = setInterval(() => {
    const text = '1'.repeat(1 + (Math.floor(Date.now() / 1000) % 9));
    ask('SetInputSettings', { inputName: 'Clock', inputSettings: { text } }).catch(() => clearInterval(clock));
  }, 1000);
}

test(
  'after a crash viewers neither see nor hear what the streamer had hidden, muted or left',
  { timeout: 150_000 },
  async () => {
    const folder = temporaryFolder();
    layCollections(folder);
    const running = await startWithStudio({ studioDesired: true }, folder);
    const { service, app, obs } = running;
    const platform = await startSink({ recordTo: temporaryFolder() });
    onTestFinished(() => platform.kill());
    service.state.destinations = platformsAt([platform]);
    const savedAt = () => statSync(join(folder, 'obs-root/config/obs-studio/basic/scenes/Evening.json')).mtimeMs;
    const isSaved = async () => {
      const before = savedAt();
      await eventually(() => savedAt() !== before);
      await sleep(500);
    };
    await isWarm(app);
    const ask = await remoteControl(running);
    await ask('SetCurrentSceneCollection', { sceneCollectionName: 'Evening' });
    startClock(ask);
    await isSaved();

    // These changes come right before OBS crashes, so that OBS itself can't save them.
    await ask('SetCurrentProgramScene', { sceneName: 'Break' });
    const { sceneItemId } = await ask('GetSceneItemId', { sceneName: 'Break', sourceName: 'Camera' });
    await ask('SetSceneItemEnabled', { sceneName: 'Break', sceneItemId, sceneItemEnabled: false });
    await ask('SetInputMute', { inputName: 'Mic', inputMuted: true });
    await ask('SetInputAudioMonitorType', { inputName: 'Call', monitorType: 'OBS_MONITORING_TYPE_MONITOR_ONLY' });
    await sleep(3200); // The scene "Break" needs 3 s to fade in.
    await app.ask('zorv.golive.start()');
    await eventually(() => platform.isReceiving);
    process.kill(pidOf(obs()[0]), 'SIGKILL');
    await eventually(() => app.log().includes('FB → A'));
    await sleep(5000);
    await app.ask('zorv.golive.stop()');
    await eventually(() => platform.latest?.end !== undefined);
    const files = platform.streams.map(({ file = '' }) => file);
    const frames = (await Promise.all(files.map((file) => readFrames(file)))).flat();
    const seen = new Set(frames.map((frame) => frame.at(0.9, 0.9)));
    seen.delete('black'); // Black frames come from the card.
    expect([...seen]).toEqual(['red']);
    const loudness = async (hz: number) =>
      Math.max(...(await Promise.all(files.map((file) => readLoudness(file, hz)))));
    const { music, ...silent } = TONES;
    expect(await Promise.all(Object.values(silent).map(loudness))).toEqual([0, 0, 0, 0]);
    expect(await loudness(music)).toBeGreaterThan(0);

    // The app is killed after a mute and a change of the scene. OBS ends together with the app.
    const askNext = await remoteControl(running);
    startClock(askNext);
    await askNext('SetInputMute', { inputName: 'Music', inputMuted: true });
    await isSaved();
    await askNext('SetCurrentProgramScene', { sceneName: 'Game' });
    // The app remembers a new scene only after OBS has shown it for some seconds.
    const remembered = () => recordOf(JSON.parse(readFileSync(join(folder, 'app-prefs.json'), 'utf8'))).sceneOnProgram;
    await eventually(() => expect(remembered()).toBe('Game'));
    app.process.kill('SIGKILL');
    const next = await startWithStudio({ studioDesired: true }, folder);
    await isWarm(next.app);
    const askLast = await remoteControl(next);
    expect(await askLast('GetCurrentProgramScene')).toMatchObject({ currentProgramSceneName: 'Game' });
    for (const inputName of ['Mic', 'Music']) {
      expect(await askLast('GetInputMute', { inputName })).toEqual({ inputMuted: true });
    }
  },
);

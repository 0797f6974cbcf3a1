/**
 * Counts the frames that OBS draws late while the app reads the positions of all overlays. Also compares how fast a
 * scene appears after a press of the app's hotkey and after a direct request to OBS.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { createPreferences } from '../../../desktop/main/app/preferences.ts';
import { createObsControls } from '../../../desktop/main/managed-obs/live/obs-controls.ts';
import { createHotkeys } from '../../../desktop/main/scenes/hotkeys/hotkeys.ts';
import { enumeratePlacement } from '../../../desktop/main/scenes/placement/snapshot.ts';
import { createDesk, createDesktop } from '../../../desktop/platform/shell/chromium/desk.ts';
import { sceneOf, text } from '../../../test/studio/scenes.ts';
import { median } from '../support/measure.ts';
import { startStudioWith } from '../support/studio.ts';

const SCENES = 50;
const PAGES_IN_EACH = 6;
const READS = 15;
const PRESSES = 60;

const say = console.log;
for (const method of ['log', 'warn'] as const) console[method] = () => undefined;
const scenes = Array.from({ length: SCENES }, (_scene, scene) => {
  const page = (_page: unknown, index: number) => ({
    ...text(`p${index}`, '#0000ff', { x: 100 * index, w: 60, h: 60 }),
    type: 'alert',
    overlayToken: `token-${index}`,
  });
  return sceneOf(scene + 1, Array.from({ length: PAGES_IN_EACH }, page));
});
const studio = await startStudioWith(scenes);
const { bare, lateFrames } = studio;
const obs = createObsControls(studio.handle.ws);

const lateDuring = async (act: () => Promise<unknown>) => {
  const before = await lateFrames();
  await act();
  return (await lateFrames()) - before;
};

await sleep(5000); // OBS loads the web pages in all scenes.
let [total, lateAsked, lateLeftAlone] = [0, 0, 0];
for (let read = 0; read < READS; read++) {
  const begin = performance.now();
  lateAsked += await lateDuring(async () => {
    const { sources, partial } = await enumeratePlacement(obs);
    if (partial || sources.length !== SCENES * PAGES_IN_EACH) throw new Error(`${sources.length} overlays were found`);
  });
  const time = performance.now() - begin;
  total += time;
  // For comparison, OBS is left alone for the same time.
  lateLeftAlone += await lateDuring(() => sleep(time));
}
say(`${SCENES} scenes with ${SCENES * PAGES_IN_EACH} pages are read in ${(total / READS).toFixed(0)} ms`);
say(`Late frames in ${(total / 1000).toFixed(1)} s: ${lateAsked} while OBS is asked, ${lateLeftAlone} while it is not`);

const desk = createDesk();
const hotkeys = createHotkeys({
  desktop: createDesktop(desk, () => []),
  preferences: createPreferences(studio.folder),
  runningObs: () => obs,
  quitting: new AbortController().signal,
});
const names = ['VeskStream-1', 'VeskStream-2'] as const;
for (const [index, sceneName] of names.entries()) {
  await hotkeys.handlers['obs.hotkeys.set']({ sceneName, accelerator: `F${index + 5}` });
}
let onShown: () => void = () => undefined;
bare.onEvent(({ eventType }) => eventType === 'CurrentProgramSceneChanged' && onShown());

/** Resolves with the median time in ms until OBS reports the new scene. */
async function timeSwitches(show: (index: number) => unknown): Promise<number> {
  const waits: number[] = [];
  for (let press = 0; press < PRESSES; press++) {
    const shown = new Promise<void>((resolve) => (onShown = resolve));
    const begin = performance.now();
    show((press + 1) % 2);
    await shown;
    waits.push(performance.now() - begin);
    await sleep(50);
  }
  return median(waits);
}
const byClient = await timeSwitches((index) => bare.request('SetCurrentProgramScene', { sceneName: names[index] }));
const byKey = await timeSwitches((index) => desk.shortcuts.get(`F${index + 5}`)?.());
say(`A key shows a scene after ${byKey.toFixed(1)} ms, a bare client after ${byClient.toFixed(1)} ms`);

await studio.stop();
process.exit();

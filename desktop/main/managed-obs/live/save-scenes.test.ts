import { utimesSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import { lay, temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { type ObsData, type ObsEvent, ObsRefusal } from '../connection/obs-client.ts';
import { scenesDir } from '../profile/files.ts';
import { saveAfterEdits, saveScenes } from './save-scenes.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Makes an edit in OBS at each second named in `edits`, and returns the seconds at which saves began. The PC sleeps for
 * `napMs` during each save.
 */
async function savesAfter(edits: Readonly<Record<number, string>>, saveMs: number, napMs = 0): Promise<number[]> {
  const saves: number[] = [];
  const awakeNow = performance.now.bind(performance);
  let sleptMs = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => awakeNow() + sleptMs);
  let tell: (event: ObsEvent) => void = () => undefined;
  const request = async (type: string) => {
    if (type === 'CreateScene') saves.push(Math.round(awakeNow() / 1000));
    await new Promise((resolve) => void setTimeout(resolve, saveMs / 2));
    sleptMs += napMs;
    throw new ObsRefusal(type, 600, '');
  };
  const onEvent = (listener: typeof tell) => {
    tell = listener;
    return () => undefined;
  };
  saveAfterEdits({ request, onEvent, gone: new AbortController().signal }, '/nowhere');
  for (let second = 0; second < 120; second++) {
    if (edits[second]) tell({ eventType: edits[second] ?? '', eventData: {} });
    await vi.advanceTimersByTimeAsync(1000);
  }
  return saves;
}

const eachSecond = (eventType: string) => Object.fromEntries(Array.from({ length: 60 }, (_, at) => [at, eventType]));

test.each<[string, Readonly<Record<number, string>>, number, number[], number?]>([
  ['a muted microphone', { 1: 'InputMuteStateChanged' }, 100, [4]],
  ['two edits in a row', { 1: 'SceneItemEnableStateChanged', 3: 'SourceFilterCreated' }, 100, [6]],
  ['a text that shows the time', eachSecond('SceneItemTransformChanged'), 100, [10, 20, 30, 40, 50, 60]],
  ['a text that shows the time, when a save takes a second', eachSecond('InputSettingsChanged'), 1000, [10, 41, 72]],
  [
    'an edit after the PC slept in the middle of a save',
    { 1: 'InputCreated', 9: 'InputCreated' },
    100,
    [4, 12],
    60_000,
  ],
  ['another scene on program', { 1: 'CurrentProgramSceneChanged' }, 100, []],
])('OBS saves at the right times after %s', async (_what, edits, saveMs, saves, napMs) => {
  const beganAt = Math.round(performance.now() / 1000);
  expect((await savesAfter(edits, saveMs, napMs)).map((second) => second - beganAt)).toEqual(saves);
});

test('a save is noticed even if another collection looks newer because the clock of the PC was put back', async () => {
  vi.useRealTimers();
  const baseDir = temporaryFolder();
  const fileOf = (name: string) => join(scenesDir(baseDir), `${name}.json`);
  lay(fileOf('Talk'), '{}');
  const tomorrow = Date.now() / 1000 + 86_400;
  utimesSync(fileOf('Talk'), tomorrow, tomorrow);
  const request = async (type: string, { sceneName }: ObsData = {}) => {
    await sleep(20);
    lay(fileOf('Evening'), JSON.stringify(type === 'CreateScene' ? { sceneName } : {}));
    return {};
  };
  expect(await saveScenes({ request, gone: new AbortController().signal }, baseDir)).toBe(true);
});

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ObsEvent, ObsRefusal } from '../connection/obs-client.ts';
import { saveAfterEdits } from './save-scenes.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Each save takes OBS `saveMs`. Answers at which second each one began, when edits come at these. */
async function savesAfter(edits: Readonly<Record<number, string>>, saveMs: number): Promise<number[]> {
  const saves: number[] = [];
  let tell: (event: ObsEvent) => void = () => undefined;
  const request = async (type: string) => {
    if (type === 'CreateScene') saves.push(Math.round(performance.now() / 1000));
    await new Promise((resolve) => void setTimeout(resolve, saveMs / 2));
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

test.each<[string, Readonly<Record<number, string>>, number, number[]]>([
  ['a muted microphone', { 1: 'InputMuteStateChanged' }, 100, [4]],
  ['two edits in a row', { 1: 'SceneItemEnableStateChanged', 3: 'SourceFilterCreated' }, 100, [6]],
  ['a clock', eachSecond('SceneItemTransformChanged'), 100, [10, 20, 30, 40, 50, 60]],
  ['a clock in a collection that takes OBS a second', eachSecond('InputSettingsChanged'), 1000, [10, 41, 72]],
  ['another scene on program', { 1: 'CurrentProgramSceneChanged' }, 100, []],
])('%s', async (_what, edits, saveMs, saves) => {
  const beganAt = Math.round(performance.now() / 1000);
  expect((await savesAfter(edits, saveMs)).map((second) => second - beganAt)).toEqual(saves);
});

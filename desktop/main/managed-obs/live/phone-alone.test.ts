import { expect, test } from 'vitest';
import { isPhoneAlone } from './phone-alone.ts';

const item = (sourceName: string, inputKind: string | null, sourceWidth = 1280, more = {}) => ({
  sourceName,
  inputKind,
  sceneItemEnabled: true,
  sceneItemTransform: { sourceWidth },
  ...more,
});
// OBS reports no size for the phone's picture while the phone is gone.
const phone = item('studio-cam', 'ffmpeg_source', 0);
const game = item('Game', 'game_capture');
const inGroup = item('Group', null, 1280, { isGroup: true });

test.each([
  ['the phone with a text and a page', true, [phone, item('Name', 'text_gdiplus_v3'), item('Chat', 'browser_source')]],
  ['the phone beside a game', false, [phone, game]],
  ['the phone beside a hidden game', true, [phone, { ...game, sceneItemEnabled: false }]],
  ['the phone beside a game that has not begun', true, [phone, item('Game', 'game_capture', 0)]],
  ['the phone beside a group with a scene that has a webcam', false, [phone, inGroup]],
  ['a webcam in place of the phone', false, [item('studio-cam', 'dshow_input')]],
  ['nothing but a page', false, [item('Break', 'browser_source')]],
])('%s: the phone is alone: %s', async (_shown, isAlone, sceneItems) => {
  const answers: Record<string, object> = {
    'GetCurrentProgramScene ': { currentProgramSceneName: 'Live' },
    'GetSceneItemList Live': { sceneItems },
    'GetGroupSceneItemList Group': { sceneItems: [item('Room', null, 1280, { isGroup: false })] },
    'GetSceneItemList Room': { sceneItems: [item('Webcam', 'dshow_input')] },
  };
  const request = async (type: string, { sceneName = '' }: { sceneName?: unknown } = {}) => ({
    ...answers[`${type} ${String(sceneName)}`],
  });
  expect(await isPhoneAlone({ request })).toBe(isAlone);
});

import { expect, test } from 'vitest';
import type { ObsEvent } from '../connection/obs-client.ts';
import { Preview } from './preview.ts';

const sceneName = 'Live';
const shows = (sceneItemEnabled: boolean): ObsEvent => {
  return { eventType: 'SceneItemEnableStateChanged', eventData: { sceneName, sceneItemId: 7, sceneItemEnabled } };
};
const added: ObsEvent = { eventType: 'SceneItemCreated', eventData: { sceneName, sourceName: 'Logo' } };
const onProgram: ObsEvent = { eventType: 'CurrentProgramSceneChanged', eventData: { sceneName } };

test.each<[string, readonly ObsEvent[], boolean]>([
  ['was shown', [shows(true)], true],
  ['was shown and hidden again', [shows(true), shows(false), shows(true)], true],
  ['was added', [added], true],
  ['was hidden for a moment', [shows(false), shows(true)], false],
  ['has been on program since', [shows(true), added, onProgram], false],
])('the app knows whether viewers have seen a source that %s in the preview', async (_what, events, expected) => {
  const preview = new Preview();
  const request = async () => ({ sceneItems: [{ sceneItemId: 7, sourceName: 'Logo' }] });
  for (const event of events) {
    preview.hear(event, { request });
    await new Promise(setImmediate);
  }
  expect(preview.isPrepared(sceneName, 'Logo')).toBe(expected);
});

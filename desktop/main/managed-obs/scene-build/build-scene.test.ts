import { expect, test, vi } from 'vitest';
import { type ObsData, ObsRefusal } from '../connection/obs-client.ts';
import { PROBE_SCENE } from '../scene-name.ts';
import { buildScene } from './build-scene.ts';
import { oldName } from './which-input.ts';

test('a build does not change an input that a group in another scene shows as well', async () => {
  const item = (sourceName: string, isGroup = false) => ({ sceneItemId: 1, sourceName, isGroup });
  const items: ObsData = {
    'VeskStream-1': [item('Group', true)],
    'VeskStream-2': [item('Game')],
    Group: [item('Game')],
  };
  const request = vi.fn(async (type: string, { sceneName, inputName }: ObsData = {}): Promise<ObsData> => {
    // OBS is just saving its scenes, for which the app has added a test scene, and removed it again.
    const scenes = ['VeskStream-1', PROBE_SCENE, 'VeskStream-2'].map((name) => ({ sceneName: name }));
    if (type === 'GetSceneList') return { scenes };
    if (sceneName === PROBE_SCENE) throw new ObsRefusal(type, 600, 'No source was found');
    if (/^Get(Group)?SceneItemList$/.test(type)) return { sceneItems: items[String(sceneName)] };
    if (type === 'GetInputSettings' && inputName !== 'Game') throw new ObsRefusal(type, 600, '');
    return { inputKind: 'window_capture', inputSettings: { window: 'before' }, sceneItemId: 2 };
  });
  const input = { inputName: 's2-game', kind: 'window_capture', settings: { window: 'now' }, sourceId: 'game' };
  const scene = 'VeskStream-2';
  const ops = [{ op: 'ensureScene', scene } as const, { op: 'createInput', scene, ...input } as const];
  await buildScene({ request }, { obsName: scene, ops }, { formerNames: new Map([['s2-game', oldName('Game')]]) });
  const asked = request.mock.calls.map(([type]) => type);
  expect(asked).toContain('CreateInput');
  expect(asked).not.toContain('SetInputName');
  expect(asked).not.toContain('SetInputSettings');
});

test('a web page that two scenes show keeps its size when one of the scenes changes its address', async () => {
  const request = vi.fn(async (type: string): Promise<ObsData> => {
    if (type === 'GetSceneList') return { scenes: [{ sceneName: 'VeskStream-1' }, { sceneName: 'VeskStream-2' }] };
    if (type === 'GetSceneItemList') return { sceneItems: [{ sceneItemId: 1, sourceName: 's2-page' }] };
    return { inputKind: 'browser_source', inputSettings: { url: 'https://old.example/', width: 800, height: 600 } };
  });
  const scene = 'VeskStream-2';
  const settings = { url: 'https://new.example/', width: 400, height: 300 };
  const input = { inputName: 's2-page', kind: 'browser_source', settings, sourceId: 'page' };
  const ops = [{ op: 'ensureScene', scene } as const, { op: 'createInput', scene, ...input } as const];
  await buildScene({ request }, { obsName: scene, ops });
  const inputSettings = { url: 'https://new.example/', width: 800, height: 600 };
  expect(request).toHaveBeenCalledWith('SetInputSettings', expect.objectContaining({ inputSettings }));
});

test('a text that was added on another device gets the size that it has there', async () => {
  const request = vi.fn(async (type: string): Promise<ObsData> => {
    if (type === 'GetInputSettings') throw new ObsRefusal(type, 600, '');
    return { sceneItems: [], sceneItemId: 1 };
  });
  const scene = 'VeskStream-1';
  const inputName = 's1-title';
  const input = { inputName, kind: 'text_gdiplus', settings: { text: 'Hello' }, sourceId: 'title' };
  const ops = [
    { op: 'ensureScene', scene } as const,
    { op: 'createInput', scene, ...input } as const,
    { op: 'transform', scene, inputName, x: 10, y: 20, w: 300, h: 60 } as const,
  ];
  await buildScene({ request }, { obsName: scene, ops });
  const sceneItemTransform = expect.objectContaining({ boundsWidth: 300, boundsHeight: 60 });
  expect(request).toHaveBeenCalledWith('SetSceneItemTransform', expect.objectContaining({ sceneItemTransform }));
});

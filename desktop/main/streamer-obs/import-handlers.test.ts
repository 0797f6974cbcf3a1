import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ApiRequest } from '#protocol/api-result.ts';
import { parseObsCollection } from '#shared/obs-import/parse-collection.ts';
import { importHandlers } from './import-handlers.ts';
import { layRoamingFolder } from './testing/roaming-folder.ts';

const SCENES = 'obs-studio/basic/scenes';
const asker = { window: { id: 1 } };

const source = (id: string, name: string, settings = {}) => ({ id, name, settings });
const COLLECTION = JSON.stringify({
  name: 'My scenes',
  sources: [
    source('scene', 'Game', { items: [{ name: 'Alerts', pos: { x: 10, y: 20 } }, { name: 'Cam' }, { name: 'Gone' }] }),
    source('scene', 'Break'),
    source('browser_source', 'Alerts', { url: 'https://alerts.example/', width: 400, height: 300 }),
    source('dshow_input', 'Cam'),
    source('image_source', 'Gone', { file: '/nowhere.png' }),
    null,
  ],
});

function open(answers: { picked?: string[]; service?: (path: string, request?: ApiRequest) => unknown } = {}) {
  const prefs: Record<string, unknown> = {};
  const handlers = importHandlers({
    preferences: { readPrefs: () => prefs, writePref: (key, value) => void (prefs[key] = value) },
    apiFetch: async (path, request) => ({ ok: true, status: 200, data: answers.service?.(path, request) ?? null }),
    pickPath: async () => answers.picked?.shift() ?? null,
  });
  return {
    status: () => handlers['obsImport.status'](undefined, asker),
    markOffered: () => handlers['obsImport.markOffered'](undefined, asker),
    pickFolder: () => handlers['obsImport.pickScenesDir'](undefined, asker),
    list: (dir?: string) => handlers['obsImport.listCollections']({ dir }, asker),
    read: (file: string, dir?: string) => handlers['obsImport.readCollection']({ file, dir }, asker),
    parse: (path?: string) => handlers['obsImport.parse'](path, asker),
    create: (filePath: string, selections: unknown, activate = false) =>
      handlers['obsImport.create']({ filePath, selections, activate }, asker),
  };
}

test("lists the collections of the streamer's OBS, including damaged files, and offers the import only once", async () => {
  const folder = layRoamingFolder({
    [`${SCENES}/Untitled.json`]: `\uFEFF${COLLECTION}`,
    [`${SCENES}/Old.JSON`]: '{"sources":',
    [`${SCENES}/notes.txt`]: COLLECTION,
  });
  const obs = open();
  const path = (name: string) => join(folder, SCENES, name);
  const mtime = expect.any(Number);
  expect(await obs.list()).toEqual({
    ok: true,
    collections: expect.arrayContaining([
      {
        name: 'My scenes',
        fileName: 'Untitled.json',
        path: path('Untitled.json'),
        mtime,
        sceneCount: 2,
        sourceCount: 4,
      },
      {
        name: 'Old',
        fileName: 'Old.JSON',
        path: path('Old.JSON'),
        mtime,
        sceneCount: 0,
        sourceCount: 0,
        parseError: true,
      },
    ]),
  });
  expect(await obs.status()).toEqual({ ok: true, offered: false, autoDir: path(''), collectionsFound: 1 });
  await obs.markOffered();
  expect(await obs.status()).toMatchObject({ offered: true });
  layRoamingFolder({});
  expect(await obs.status()).toEqual({ ok: true, offered: true, autoDir: null, collectionsFound: 0 });
});

test('reads only collections right inside an allowed folder, and follows no link out of it', async () => {
  const folder = layRoamingFolder({
    [`${SCENES}/a.json`]: COLLECTION,
    [`${SCENES}/sub/b.json`]: COLLECTION,
    [`${SCENES}/..c.json`]: COLLECTION,
    [`${SCENES}/notes.txt`]: '',
    'secret.json': COLLECTION,
    'private/sub/secret.json': COLLECTION,
  });
  symlinkSync(join(folder, 'secret.json'), join(folder, SCENES, 'link.json'));
  symlinkSync(join(folder, 'private/sub'), join(folder, SCENES, 'link'));
  const obs = open();
  expect(await obs.read('a.json')).toEqual({ ok: true, fileName: 'a.json', text: COLLECTION });
  expect(await obs.read(join(folder, SCENES, 'a.json'))).toMatchObject({ ok: true });
  const inside = 'file must be inside the scenes folder';
  for (const file of ['../../../secret.json', 'sub/b.json', '..c.json', 'link.json', 'none.json', '.', folder]) {
    expect(await obs.read(file)).toEqual({ ok: false, error: inside });
    expect(await obs.parse(join(folder, SCENES, file))).toEqual({ ok: false, error: 'file_not_allowed' });
  }
  for (const file of ['notes.txt', 'none.txt']) {
    expect(await obs.read(file)).toEqual({ ok: false, error: 'file must be a .json scene collection' });
  }
  expect(await obs.read('')).toEqual({ ok: false, error: 'file required' });
  expect(await obs.list(`${folder}/${SCENES}/link/..`)).toEqual(await obs.list());
  for (const dir of [folder, join(folder, SCENES, 'sub')]) {
    expect(await obs.list(dir)).toEqual({ ok: false, error: 'dir_not_allowed' });
    expect(await obs.read('b.json', dir)).toEqual({ ok: false, error: 'dir_not_allowed' });
  }
});

test('files and folders that the streamer picked in a dialog stay allowed', async () => {
  const folder = layRoamingFolder({
    'usb/a.json': COLLECTION,
    'usb/damaged.json': '[]',
    'junk/damaged.json': '[]',
    'desktop/export.txt': COLLECTION,
  });
  mkdirSync(join(folder, 'usb/sub'));
  const at = (path: string) => join(folder, path);
  const obs = open({ picked: [at('junk'), at('usb'), at('desktop/export.txt')] });
  expect(await obs.pickFolder()).toEqual({ ok: false, error: 'no_collections' });
  expect(await obs.list(at('junk'))).toMatchObject({ error: 'dir_not_allowed' });
  expect(await obs.parse(at('usb/a.json'))).toMatchObject({ error: 'file_not_allowed' });

  expect(await obs.pickFolder()).toMatchObject({ ok: true, dir: at('usb'), collections: [{}, {}] });
  expect(await obs.read('a.json', at('usb/sub/..'))).toMatchObject({ ok: true });
  expect(await obs.parse(at('usb/a.json'))).toMatchObject({ ok: true, model: { scenes: [{ name: 'Game' }, {}] } });
  expect(await obs.parse(at('usb/damaged.json'))).toMatchObject({ error: expect.stringContaining('not an OBS scene') });
  expect(await obs.list(at('usb/sub'))).toMatchObject({ error: 'dir_not_allowed' });

  expect(await obs.parse()).toMatchObject({ ok: true, path: at('desktop/export.txt') });
  expect(await obs.parse(at('desktop/export.txt'))).toMatchObject({ ok: true });
  expect(await obs.parse()).toEqual({ ok: false, canceled: true });
  expect(await obs.pickFolder()).toEqual({ ok: false, canceled: true });
});

test.each([
  ['a collection without a canvas gets that of the profile in use', {}, '2560', { w: 2560, h: 1440 }],
  ['a collection with a canvas keeps it', { resolution: { x: 1280, y: 720 } }, '2560', { w: 1280, h: 720 }],
  ['the canvas has 1920×1080 pixels if neither collection nor profile names one', {}, '', { w: 1920, h: 1080 }],
])('%s', async (_, own, width, baseCanvas) => {
  const folder = layRoamingFolder({
    [`${SCENES}/a.json`]: JSON.stringify({ sources: [], ...own }),
    'obs-studio/user.ini': '[Basic]\nProfileDir=Mine\n',
    'obs-studio/basic/profiles/Another/basic.ini': '[Video]\nBaseCX=640\nBaseCY=480\n',
    'obs-studio/basic/profiles/Mine/basic.ini': `[Video]\nBaseCX=${width}\nBaseCY=1440\n`,
  });
  const obs = open();
  expect(await obs.parse(join(folder, SCENES, 'a.json'))).toMatchObject({ model: { baseCanvas } });
  const read = await obs.read('a.json');
  expect(parseObsCollection(JSON.parse(read.ok ? read.text : ''))).toMatchObject({ baseCanvas });
});

test('creates the chosen scenes at the service, replaces scenes of the same name, and activates the first scene', async () => {
  const folder = layRoamingFolder({ [`${SCENES}/a.json`]: COLLECTION });
  const asked: unknown[] = [];
  const service = (path: string, { method = 'GET', body }: ApiRequest = {}) => {
    asked.push([method, path.replace('/api/streaming/scenes', ''), body]);
    if (method === 'GET') return { scenes: [{ name: 'Break', id: 3 }, { name: null, id: 4 }, null] };
    return path.endsWith('/3') ? { ok: false, error: 'scene_locked' } : { ok: true, id: 7 };
  };
  const selections = [
    { sceneName: 'Break' },
    { sceneName: 'Game', itemIdxs: [1, 2, 9] },
    { sceneName: 'Nowhere', itemIdxs: [0] },
    { sceneName: 'Game', itemIdxs: [0, 1] },
  ];
  expect(await open({ service }).create(join(folder, SCENES, 'a.json'), selections, true)).toEqual({
    ok: true,
    results: [
      { scene: 'Break', ok: false, error: 'scene_locked' },
      { scene: 'Game', ok: true, id: 7, action: 'created' },
      { scene: 'Nowhere', ok: false, error: 'scene not found' },
      { scene: 'Game', ok: true, id: 7, action: 'updated' },
    ],
  });
  const scene = (name: string, ...sources: unknown[]) => ({
    name,
    scene: expect.objectContaining({ sources: [expect.objectContaining({ type: 'camera' }), ...sources] }),
  });
  const alerts = expect.objectContaining({ url: 'https://alerts.example/', x: 10, y: 20, w: 400, h: 300 });
  expect(asked).toEqual([
    ['GET', '', undefined],
    ['PUT', '/3', scene('Break')],
    ['POST', '', scene('Game')],
    ['PUT', '/7', scene('Game', alerts)],
    ['POST', '/7/activate', {}],
  ]);
});

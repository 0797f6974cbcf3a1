/*
 * Feeds `parseObsCollection` small hand-made collections and checks how sources are classified,
 * which defaults geometry gets, how items find their sources by name, and what is refused. The
 * first tests go through `parseItem`, which wraps one source and one item in a scene; the later
 * ones pass whole files. `toMatchObject` compares only the fields it is given, so a row lists just
 * what matters to it.
 */
import { expect, test } from 'vitest';
import { parseObsCollection } from './parse-collection.ts';

/**
 * Source and item share the name "it", because the parser joins the two by name alone.
 */
function parseItem(source: object, item: object = {}) {
  const scene = { id: 'scene', name: 'Main', settings: { items: [{ name: 'it', ...item }] } };
  const parsed = parseObsCollection({ sources: [scene, { name: 'it', ...source }] });
  return parsed.scenes[0]?.items[0];
}

const unsupported = (reason: string) => ({ classification: 'unsupported', reason });

// The "constructor" row needs a table lookup that ignores inherited properties: a plain object
// would return a function as the reason, while the `Map` finds nothing and the general sentence is
// used.
test.each([
  ['browser_source', { url: 'HTTPS://a.example' }, { classification: 'browser', browserSize: { w: 800, h: 600 } }],
  ['browser_source', { url: 'http://a.example' }, unsupported('browser source URL must be https')],
  ['browser_source', {}, { ...unsupported('browser source URL must be https'), url: '' }],
  ['image_source', { file: '', local_file: 'C:\\a.png' }, { classification: 'image', file: 'C:\\a.png' }],
  ['image_source', {}, { ...unsupported('image source has no file'), file: '' }],
  ['vlc_source', {}, { classification: 'camera-replaced' }],
  ['game_capture', {}, unsupported('game capture can’t render in Vesk')],
  ['group', {}, unsupported('groups aren’t supported yet — add the group’s sources individually')],
  ['constructor', {}, unsupported('constructor isn’t supported')],
])('a %s with %j is read as %j', (id, settings, expected) => {
  expect(parseItem({ id, settings })).toMatchObject({ kind: id, ...expected });
});

test('a kind is also recognised by the versioned id that OBS saves', () => {
  // Only "color_source_v3" is in the table of reasons, so the lookup by `id` fails and the one by
  // `versioned_id` succeeds. The reported kind is still the plain `id`.
  expect(parseItem({ id: 'color_source', versioned_id: 'color_source_v3' })).toMatchObject({
    kind: 'color_source',
    reason: 'color sources aren’t supported yet',
  });
});

test('geometry that is missing or senseless takes the defaults of OBS', () => {
  const source = { id: 'vlc_source' };
  const defaults = {
    pos: { x: 0, y: 0 },
    bounds: { x: 0, y: 0 },
    boundsType: 0,
    scale: { x: 1, y: 1 },
    align: 5,
    visible: true,
  };
  expect(parseItem(source)).toMatchObject(defaults);
  // A 0 is replaced just like a value of the wrong type: scale 0 becomes 1, and align 0 becomes 5
  // (left 1 + top 4).
  expect(parseItem(source, { pos: 7, bounds: { x: 'wide' }, scale: { x: 0, y: null }, align: 0 })).toMatchObject(
    defaults,
  );
  const given = { pos: { x: -3, y: 4 }, scale: { x: 0.5, y: 2 }, align: 9, visible: false };
  // Negative positions are valid and must survive.
  expect(parseItem(source, given)).toMatchObject(given);
});

test('an item may be named like a scene, a missing source or a property of every object', () => {
  const names = ['__proto__', 'constructor', '2024', 'Other scene', 'missing', 'twice'];
  const { scenes } = parseObsCollection(
    JSON.parse(`{"current_scene": "Other scene", "sources": [null, {"id": "image_source"},
      {"id": "scene", "name": "Main", "settings": {"items": ${JSON.stringify(names.map((name) => ({ name })))}}},
      {"id": "scene", "name": "Other scene"},
      {"id": "vlc_source", "name": "__proto__"}, {"id": "vlc_source", "name": "2024"},
      {"id": "group", "name": "twice"}, {"id": "vlc_source", "name": "twice"}]}`),
  );
  expect(scenes.map(({ name, isActive }) => [name, isActive])).toEqual([
    ['Main', false],
    ['Other scene', true],
  ]);
  // "twice" is both a group and a `vlc_source`; the later entry wins.
  expect(scenes[0]?.items.map(({ sourceName, kind }) => [sourceName, kind])).toEqual([
    ['__proto__', 'vlc_source'],
    ['constructor', 'unknown'],
    ['2024', 'vlc_source'],
    ['Other scene', 'scene'],
    ['missing', 'unknown'],
    ['twice', 'vlc_source'],
  ]);
});

test('a file that is no scene collection is refused', () => {
  for (const json of [null, 'text', [], {}, { sources: {} }]) {
    expect(() => parseObsCollection(json)).toThrow('not an OBS scene collection (missing sources[])');
  }
});

import { expect, test } from 'vitest';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { formerInputNames, inputNamesInObs } from './which-input.ts';

const place = { x: 0, y: 0, w: 100, h: 100, z: 1, visible: true };
const sceneOf = (...sources: Scene['sources']): Scene => {
  return { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources };
};

test('an input is found under the name that it got in OBS, unless the build needs this name for another input', () => {
  const window = { ...place, type: 'obs-native' } as const;
  const scene = sceneOf(
    { ...window, id: 'mine', obsName: 'Mine' },
    { ...window, id: 'alerts', obsName: 'Vesk Alerts' },
    { ...window, id: 'other', obsName: 's1-mine' },
    { ...window, id: 'plain' },
  );
  expect([...formerInputNames([{ id: 1, scene }])]).toEqual([['s1-mine', 'Mine']]);
});

test.each([
  [
    'the copy shares the input of its original',
    ['Mine', 's1-page', 's1-page'],
    { 's1-page': 's1-page', 's1-copy': 's1-page' },
  ],
  ['the copy takes over the input when the original is deleted', ['s1-page'], { 's1-copy': 's1-page' }, 'page'],
  ['the original keeps the input when OBS no longer shows the copy', ['s1-page'], { 's1-page': 's1-page' }],
  ['the copy keeps an input of its own', ['s1-copy', 's1-page'], { 's1-page': 's1-page', 's1-copy': 's1-copy' }],
])('a page was pasted in OBS: %s', (_case, there, names, gone?: string) => {
  const page = { ...place, type: 'browser', url: 'https://page.example' } as const;
  const sources = [
    { ...page, id: 'copy', obsName: 's1-page' },
    { ...page, id: 'page' },
  ].filter(({ id }) => id !== gone);
  expect(Object.fromEntries(inputNamesInObs({ id: 1, scene: sceneOf(...sources) }, there))).toEqual(names);
});

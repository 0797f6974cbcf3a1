import { expect, test } from 'vitest';
import { isManagedSceneName, parseManagedSceneId, sceneNameForId } from './scene-name.ts';

test.each([
  [sceneNameForId(5), '5'],
  ['ReruDudi-7', '7'],
  ['VeskStream-007', '007'],
  ['VeskStream-Studio', undefined],
  ['VeskStream-5 2', undefined],
  ['VeskStream-5\n', undefined],
  ['My VeskStream-5', undefined],
  ['veskstream-5', undefined],
  ['VeskStream-', undefined],
  ['VeskStream-٥', undefined],
  [undefined, undefined],
])('the OBS scene %j stands for scene %j of the service', (name, id) => {
  expect(parseManagedSceneId(name)).toBe(id);
  expect(isManagedSceneName(name)).toBe(id !== undefined);
});

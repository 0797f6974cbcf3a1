import { expect, test } from 'vitest';
import type { ObsControls } from '../index.ts';
import { obsHandlers } from './handlers.ts';

test.each([
  [undefined, 'Game'],
  ['', 'Game'],
  ['Break', 'Break'],
])('a page that asks for the items of the scene %j gets those of %s', async (name, scene) => {
  const obs = { currentProgramScene: async () => 'Game', listSceneItems: async (of: unknown) => [{ name: of }] };
  const handlers = obsHandlers(() => obs as unknown as ObsControls);
  expect(await handlers['obs.live.sceneItems'](name)).toEqual({ ok: true, scene, items: [{ name: scene }] });
});

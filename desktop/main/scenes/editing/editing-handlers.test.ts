import { expect, test } from 'vitest';
import type { LiveObs } from '../../managed-obs/index.ts';
import { editingHandlers } from './editing-handlers.ts';

test.each([
  [undefined, 'Game'],
  ['', 'Game'],
  ['Break', 'Break'],
])('the items of the scene %j are those of %s', async (name, scene) => {
  const obs = { currentProgramScene: async () => 'Game', listSceneItems: async (of: unknown) => [{ name: of }] };
  const handlers = editingHandlers(() => obs as unknown as LiveObs);
  expect(await handlers['obs.live.sceneItems'](name)).toEqual({ ok: true, scene, items: [{ name: scene }] });
});

import { expect, test } from 'vitest';
import { createActivateScene } from './active-scene.ts';
import { createMissedPresses } from './missed-presses.ts';
import { type PageHandlersWorld, pageHandlers, type ScenesOfAccount } from './page-handlers.ts';

test('the edits of a scene reach OBS even if another scene is shown before the service has answered', async () => {
  const done: string[] = [];
  const service = { activate: async () => undefined, read: async (id: number) => ({ id }) };
  const studio = {
    show: async (sceneId: number) => Boolean(done.push(`show ${sceneId}`)),
    build: async ({ id }: { id: number }) => void done.push(`build ${id}`),
  };
  const scenes: ScenesOfAccount = {
    service: service as unknown as ScenesOfAccount['service'],
    activateScene: createActivateScene(service),
    missed: createMissedPresses(),
  };
  const handlers = pageHandlers({
    running: () => studio as unknown as ReturnType<PageHandlersWorld['running']>,
    ofAccount: () => scenes,
  });
  const applied = handlers['studio.applyScene']({ id: 1 });
  const shown = handlers['studio.setScene']({ id: 2 });
  expect(await Promise.all([applied, shown])).toEqual(Array(2).fill({ ok: true, applied: true }));
  expect(done.toSorted()).toEqual(['build 1', 'show 2']);
});

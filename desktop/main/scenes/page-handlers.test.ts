import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import { createActivateScene } from './active-scene.ts';
import { createMissedPresses } from './missed-presses.ts';
import { type PageHandlersWorld, pageHandlers, type ScenesOfAccount } from './page-handlers.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

/** Handles what a page asks of a studio that has the scenes 1 and 2. `done` lists what happens in OBS. */
function openPage({ serviceMs = 0 } = {}) {
  const done: string[] = [];
  const inObs = new Set([1, 2]);
  const service = {
    activate: async () => undefined,
    read: async (id: number) => {
      await sleep(serviceMs);
      return id < 4 ? { id } : undefined;
    },
  };
  const studio = {
    has: (sceneId: number) => inObs.has(sceneId),
    show: async (sceneId: number) => {
      if (!inObs.has(sceneId)) throw new Error(`unknown scene ${sceneId}`);
      return Boolean(done.push(`show ${sceneId}`));
    },
    build: async ({ id }: { id: number }) => {
      inObs.add(id);
      done.push(`build ${id}`);
    },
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
  return { done, handlers };
}

const DONE = { ok: true, applied: true };

test('the edits of a scene reach OBS even if another scene is shown before the service has answered', async () => {
  const { done, handlers } = openPage();
  const applied = handlers['studio.applyScene']({ id: 1 });
  const shown = handlers['studio.setScene']({ id: 2 });
  await vi.runAllTimersAsync();
  expect(await Promise.all([applied, shown])).toEqual([DONE, DONE]);
  expect(done.toSorted()).toEqual(['build 1', 'show 2']);
});

test.each([
  ['an edited scene is shown at once, and then rebuilt', 1, DONE, ['show 1', 'build 1']],
  ['a new scene is built first, and then shown', 3, DONE, ['build 3', 'show 3']],
  ['a scene that was deleted is not shown', 4, { ok: false, error: 'no scene body for 4' }, []],
])('if the service takes longer than a second, %s', async (_what, id, answer, expected) => {
  const { done, handlers } = openPage({ serviceMs: 1200 });
  const applied = handlers['studio.applyScene']({ id });
  await vi.runAllTimersAsync();
  expect(await applied).toEqual(answer);
  expect(done).toEqual(expected);
});

test('a new scene that takes long to build does not replace a scene chosen later', async () => {
  const { done, handlers } = openPage({ serviceMs: 1200 });
  const applied = handlers['studio.applyScene']({ id: 3 });
  await handlers['studio.setScene']({ id: 2 });
  await vi.runAllTimersAsync();
  expect(await applied).toEqual(DONE);
  expect(done).toEqual(['show 2', 'build 3']);
});

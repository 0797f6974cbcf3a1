import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Scene } from '#shared/scene-schema/scene.ts';
import type { LiveScene, ObsEvent } from '../../managed-obs/index.ts';
import { createFreshChanges } from '../fresh-changes.ts';
import { createScenesInObs } from '../in-obs.ts';
import type { SceneRow } from '../service-scenes.ts';
import { createWriteBack, type WriteBackWorld } from './write-back.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const version = (updatedAt: number, x: number): SceneRow => {
  const source = { id: 'game', type: 'obs-native', obsKind: 'game_capture', nativeSettings: {} } as const;
  const sources = [{ ...source, x, y: 0, w: 1920, h: 1080, z: 1, visible: true }];
  const scene: Scene = { version: 1, sources, audio: { micLevel: 1, overlayLevel: 1 } };
  return { id: 1, name: 'Game', scene, updatedAt };
};

test('a page applies its scene while an edit of the one before is written, and the scene stays as the page has it', async () => {
  const inObs = createScenesInObs();
  const [before, applied] = [version(1, 0), version(2, 500)];
  inObs.recordBuild(before);
  let tell = (_event: ObsEvent) => {};
  const moved: LiveScene = {
    canvas: { w: 1920, h: 1080 },
    imageSizes: new Map(),
    items: [
      {
        itemId: 1,
        sourceName: 's1-game',
        kind: 'game_capture',
        classification: 'obs-native',
        obsKind: 'game_capture',
        nativeSettings: {},
        pos: { x: 100, y: 0 },
        bounds: { x: 1920, y: 1080 },
        boundsType: 1,
        scale: { x: 1, y: 1 },
        align: 5,
        visible: true,
      },
    ],
  };
  const results: Scene[] = [];
  const edit = async (_id: number, change: (row: SceneRow) => Scene) => {
    if (results.length === 0) results.push(change(before));
    else {
      inObs.recordBuild(applied);
      results.push(change(applied));
    }
    return 'same';
  };
  const onEvent = (listener: typeof tell) => {
    tell = listener;
    return () => undefined;
  };
  createWriteBack({
    handle: { ws: { onEvent }, degraded: () => new Set() },
    obs: { readScene: async () => moved },
    service: { edit },
    inObs,
    freshChanges: createFreshChanges(),
    baseUrl: '',
  } as unknown as WriteBackWorld);
  for (let count = 0; count < 2; count++) {
    tell({ eventType: 'SceneItemTransformChanged', eventData: { sceneName: 'VeskStream-1', sceneItemId: 1 } });
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(results.map(({ sources }) => sources[0]?.x)).toEqual([100, 500]);
});

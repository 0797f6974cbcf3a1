/*
 * Measures the processor time for parsing ten scene collections, then checks in one scene that
 * each item still carries the reason why it can't be imported.
 */
import { expect, test } from 'vitest';
import { parseObsCollection } from '#shared/obs-import/parse-collection.ts';
import { tenCollections } from './streamer-collection.ts';

test('ten files of scenes, one of them larger than 5 MB, are read in less than a second', () => {
  // The texts are made before the clock starts, so only parsing counts.
  const texts = tenCollections().map((collection) => JSON.stringify(collection));
  expect(texts[0]?.length).toBeGreaterThan(5_000_000);

  // Processor time and not the passed time, because other tests run on this machine at the same time.
  const start = process.cpuUsage();
  const parsed = texts.map((text) => parseObsCollection(JSON.parse(text)));
  const { user, system } = process.cpuUsage(start);
  // `cpuUsage` returns microseconds: 400,000 for the user and 50,000 for the system are 450 ms.
  expect((user + system) / 1000).toBeLessThan(1000);

  // The second file is the first of the smaller ones. Its second scene is the current one and
  // contains `Scene 1`.
  const scene = parsed[1]?.scenes[1];
  expect(scene).toMatchObject({ name: 'Scene 2', isActive: true });
  const reasons = scene?.items.map(({ sourceName, reason }) => [sourceName, reason]);
  expect(reasons?.slice(0, 7)).toEqual([
    ['Source 1', undefined],
    ['Source 2', undefined],
    ['Source 3', undefined],
    ['Source 4', 'text sources aren’t supported yet'],
    ['Source 5', 'game capture can’t render in Vesk'],
    ['Source 6', 'color sources aren’t supported yet'],
    ['Source 7', 'wasapi_input_capture isn’t supported'],
  ]);
  // The kinds of the first two are unknown because neither name is in `sources`.
  expect(reasons?.slice(-3)).toEqual([
    ['Chat and cam', 'unknown isn’t supported'],
    ['Deleted long ago', 'unknown isn’t supported'],
    ['Scene 1', 'nested scenes aren’t supported yet'],
  ]);
});

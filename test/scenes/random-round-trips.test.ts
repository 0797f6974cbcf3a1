/*
 * Writes random scenes to files and reads them back, to find scenes that the converters spoil. One
 * test sends intact scenes through the managed format twice. The other damages files of three
 * builders and gives each to the readers. Seeds make the scenes repeatable, and a failed check
 * names its seed.
 */
import { expect, test } from 'vitest';
import { readCollectionSceneToModel } from '#shared/obs-import/obs-scene-read.ts';
import { ADAPTERS, detectFormat } from '#shared/scene-io/index.ts';
import { validateScene } from '#shared/scene-schema/validate.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { spoilJson } from '#shared/testing/random-json.ts';
import { randomScene } from '#shared/testing/random-scene.ts';
import { seededRandom } from '#shared/testing/random.ts';
import { managedCollection, sceneOps } from './managed-collection.ts';

/**
 * Gives what a reader would find in a real file: properties that are `undefined` disappear.
 * `undefined` itself becomes null, because `JSON.parse` can't read it.
 */
const throughJson = (value: unknown): unknown => JSON.parse(JSON.stringify(value ?? null));

function roundTrip(scene: Scene): Scene {
  const ops = sceneOps(7, scene);
  const file = throughJson(managedCollection([ops]));
  // The scene has to be looked up under the name that `sceneOps` gave it, and the previous scene
  // carries the same id 7.
  const read = readCollectionSceneToModel(file, ops.obsName, { prevScene: { id: 7, ...scene } });
  if (!read) throw new Error('the scene is gone');
  return read;
}

/** The tests also accept a scene without any source. */
const validityOf = (scene: Scene) => (scene.sources.length === 0 ? undefined : validateScene(scene));

test("a thousand random scenes are still valid after they were written and read, and don't change the second time", () => {
  for (let seed = 0; seed < 1000; seed++) {
    const first = roundTrip(randomScene(seededRandom(seed)));
    expect(validityOf(first) ?? { ok: true }, `seed ${seed}`).toEqual({ ok: true });
    // Compares the second result with the first and not with the random scene, because the first
    // pass may still change details.
    expect(roundTrip(first).sources, `seed ${seed}`).toEqual(first.sources);
  }
});

test('the app refuses a damaged file of scenes with a reason, or reads valid scenes from it', () => {
  for (let seed = 0; seed < 1000; seed++) {
    const random = seededRandom(seed);
    // The same generator makes the scenes and later the damage, so the order of the calls is part
    // of what a seed repeats.
    const scenes = random.list(0, 3, (id) => ({ name: `Scene ${id}`, scene: randomScene(random) }));
    const managed = managedCollection(scenes.map(({ scene }, id) => sceneOps(id, scene)));
    const files = [managed, ADAPTERS.obs.build({ scenes }), ADAPTERS.streamlabs.build({ scenes })];
    for (const file of files.map((whole) => throughJson(spoilJson(whole, random)))) {
      // The results of these two calls don't matter. They only must not throw, even when the
      // previous scene is made of damaged data.
      detectFormat(file);
      readCollectionSceneToModel(file, 'VeskStream-0', { prevScene: { id: file, sources: [file] } });
      // Each reader gets each file, also those written for another format.
      for (const { parse } of Object.values(ADAPTERS)) {
        for (const { scene } of scenesOf(() => parse(file).scenes)) {
          expect(validityOf(scene) ?? { ok: true }, `seed ${seed}`).toEqual({ ok: true });
        }
      }
    }
  }
});

/**
 * Returns the scenes, or an empty list if the reader refused the file. Only one reason is
 * accepted: an error with another message, such as a TypeError from a missing field, fails the
 * test.
 */
function scenesOf<T>(parse: () => readonly T[]): readonly T[] {
  try {
    return parse();
  } catch (error) {
    expect(error).toEqual(new Error('not an OBS scene collection (missing sources[])'));
    return [];
  }
}

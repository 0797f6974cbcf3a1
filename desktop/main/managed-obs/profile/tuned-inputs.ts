/**
 * What the streamer has set at the inputs in OBS and the service doesn't know: filters, volume, mute, delay and the like.
 * Each start writes the service's scenes anew, and takes it over from the collection that OBS saved last.
 */
import { join } from 'node:path';
import type { ObsCollection } from '#shared/obs-import/to-collection.ts';
import { isRecord, listOf, parseJson, recordOf } from '#shared/outside-data.ts';
import { isSameKind } from '../build/build-scene.ts';
import { readText, savedCollections, scenesDir } from './files.ts';

/** By name, as OBS saved them. */
export type TunedInputs = ReadonlyMap<unknown, Readonly<Record<string, unknown>>>;

/** To be called before the collection is deleted. */
export function readTunedInputs(baseDir: string): TunedInputs {
  const [latest = ''] = savedCollections(baseDir);
  const read = (name: string) => parseJson(readText(join(scenesDir(baseDir), name)) ?? '');
  // OBS keeps the one before, for a PC that crashes just after it has saved.
  const { sources } = recordOf(read(latest) ?? read(`${latest}.bak`));
  const inputs = listOf(sources)
    .filter(isRecord)
    .filter(({ id }) => id !== 'scene' && id !== 'group');
  return new Map(inputs.map((input) => [input.name, input]));
}

/** `former`: the names that inputs had in OBS, by those in this collection. */
export function withTunedInputs(
  collection: ObsCollection,
  tuned: TunedInputs,
  former: ReadonlyMap<string, string>,
): object {
  const sources = collection.sources.map((source) => {
    // An input of another kind has only its name in common with the one before.
    const input = [source.name, former.get(source.name)]
      .map((name) => tuned.get(name))
      .find((saved) => saved && isSameKind(saved.id, source.id));
    // What it shows is the service's to say, and which audio tracks it feeds is the app's.
    const { settings: _settings, mixers: _mixers, ...kept } = input ?? {};
    return { ...kept, ...source };
  });
  return { ...collection, sources };
}

/**
 * What the streamer has set at the inputs in OBS and the service doesn't know: filters, volume, mute, delay and the like.
 * Each start writes the service's scenes anew, and takes it over from the collection that OBS saved last.
 */
import { join } from 'node:path';
import type { ObsCollection } from '#shared/obs-import/to-collection.ts';
import { asText, isRecord, listOf, parseJson, recordOf } from '#shared/outside-data.ts';
import { readText, savedCollections, scenesDir } from './files.ts';

type Named = Readonly<Record<string, unknown>>;

/** By name and kind: an input of another kind has only its name in common with the one before. */
export type TunedInputs = ReadonlyMap<string, Named>;

/** To be called before the collection is deleted. */
export function readTunedInputs(baseDir: string): TunedInputs {
  const [latest = ''] = savedCollections(baseDir);
  const { sources } = recordOf(parseJson(readText(join(scenesDir(baseDir), latest)) ?? ''));
  const inputs = listOf(sources)
    .filter(isRecord)
    .filter(({ id }) => id !== 'scene' && id !== 'group');
  return new Map(
    inputs.map((input) => {
      // What an input shows is the service's to say, and which audio tracks it feeds is the app's.
      const { settings: _settings, mixers: _mixers, versioned_id: _kind, ...tuned } = input;
      return [keyOf(input), tuned];
    }),
  );
}

/** `former`: the names that inputs had in OBS, by those in this collection. */
export function withTunedInputs(
  collection: ObsCollection,
  tuned: TunedInputs,
  former: ReadonlyMap<string, string>,
): object {
  const sources = collection.sources.map((source) => {
    const before = { ...source, name: former.get(source.name) };
    return { ...(tuned.get(keyOf(source)) ?? tuned.get(keyOf(before))), ...source };
  });
  return { ...collection, sources };
}

const keyOf = ({ name, id }: { name?: unknown; id?: unknown }) => JSON.stringify([name, unversioned(id)]);

const unversioned = (kind: unknown) => asText(kind).replace(/_v\d+$/, '');

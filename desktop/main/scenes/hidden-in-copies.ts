/**
 * Remembers which hidden sources the app has also hidden in the streamer's other scene collections, where copies of the
 * service's scenes may still show them. Each hide counts there once, because the streamer may show the source again.
 */
import type { SceneId } from '#protocol/bridge-records.ts';
import { asText, listOf } from '#shared/outside-data.ts';
import type { Preferences } from '../app/preferences.ts';

export interface Place {
  readonly sceneId: SceneId;
  readonly sourceId: string;
}

export type HiddenInCopies = ReturnType<typeof createHiddenInCopies>;

/** Also counts sources that the streamer has deleted since. */
const MOST = 1000;

const keyOf = ({ sceneId, sourceId }: Place, collection = '') => `${sceneId} ${sourceId} ${collection}`;

export function createHiddenInCopies({ readPrefs, writePref }: Preferences) {
  let hidden: ReadonlySet<string> = new Set(listOf(readPrefs().hiddenInCopies).map(asText));
  const change = (keys: readonly string[]) => {
    const isChanged = keys.length !== hidden.size || keys.some((key) => !hidden.has(key));
    hidden = new Set(keys);
    if (isChanged) writePref('hiddenInCopies', keys);
  };
  return {
    isHidden: (place: Place, collection: string) => hidden.has(keyOf(place, collection)),
    add: (place: Place, collection: string) => change([...new Set([...hidden, keyOf(place, collection)])].slice(-MOST)),
    /** Called when the streamer has shown or hidden the sources: if they hide them again, that counts anew. */
    forget: (...places: readonly Place[]) =>
      change([...hidden].filter((key) => !places.some((place) => key.startsWith(keyOf(place))))),
  };
}

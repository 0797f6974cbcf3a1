/**
 * Lets OBS open its scenes as the last one left them, which has died before it saved: what is only put right once OBS runs,
 * viewers may see fade out.
 */
import { isDeepStrictEqual } from 'node:util';
import { errorText } from '#shared/error-text.ts';
import { listOf, recordOf } from '#shared/outside-data.ts';
import { readActiveCollection, saveCollection, type SavedCollection } from '../profile/active-collection.ts';
import { isManagedSceneName } from '../scene-name.ts';
import type { LastShow } from './last-show.ts';

/** Never fails: without it, what can be put right in the running OBS is put right there. */
export function openAsLeft(baseDir: string, show: LastShow, isOurs: boolean): void {
  const isKnown = show.program !== undefined || !show.putAway.isEmpty;
  const saved = isKnown ? readActiveCollection(baseDir) : undefined;
  if (!saved?.ok) return;
  const { path, collection } = saved;
  const opened = asLeft(collection, show, isOurs);
  if (isDeepStrictEqual(opened, collection)) return;
  try {
    saveCollection({ path, collection: opened });
  } catch (error) {
    console.warn(`[studio] OBS opens its scenes as they were saved: ${errorText(error)}`);
  }
}

type Saved = SavedCollection['collection'];

/** `isOurs`: the service's scenes have been written anew, with all edits, and one of them may have been chosen elsewhere. */
export function asLeft(collection: Saved, show: LastShow, isOurs: boolean): Saved {
  const program = isOurs && show.isOvertaken ? undefined : show.program;
  const withItems = (holder: Saved) => {
    const settings = recordOf(holder.settings);
    if (!Array.isArray(settings.items) || (isOurs && isManagedSceneName(holder.name))) return holder;
    const items = settings.items
      .map(recordOf)
      .map((item) => (show.putAway.isHidden(holder.name, item.id) ? { ...item, visible: false } : item));
    return { ...holder, settings: { ...settings, items } };
  };
  const { sources, groups } = collection;
  const holders = {
    sources: listOf(sources).map(recordOf).map(withItems),
    groups: listOf(groups).map(recordOf).map(withItems),
  };
  const isThere = holders.sources.some(({ id, name }) => id === 'scene' && name === program);
  return { ...collection, ...holders, ...(isThere && { current_scene: program, current_program_scene: program }) };
}

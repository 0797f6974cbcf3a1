/**
 * Lets OBS open its scenes as the last one left them, which has died before it saved: what is only put right once OBS runs,
 * viewers may see fade out.
 */
import { isDeepStrictEqual } from 'node:util';
import { errorText } from '#shared/error-text.ts';
import { filledText, listOf, recordOf } from '#shared/outside-data.ts';
import { readActiveCollection, saveCollection, type SavedCollection } from '../profile/active-collection.ts';
import { isManagedSceneName } from '../scene-name.ts';
import type { LastShow } from './last-show.ts';

/** Never fails: without it, what can be put right in the running OBS is put right there. */
export function openAsLeft(baseDir: string, show: LastShow, isOurs: boolean, former?: FormerNames): void {
  const saved = show.isKnown ? readActiveCollection(baseDir) : undefined;
  if (!saved?.ok) return;
  const { path, collection } = saved;
  const scenes = sceneNames(collection);
  const left = leftScene(show, isOurs);
  show.begin(left !== undefined && scenes.includes(left) ? left : programOf(collection), scenes);
  const opened = asLeft(collection, show, isOurs, former);
  if (isDeepStrictEqual(opened, collection)) return;
  try {
    saveCollection({ path, collection: opened });
  } catch (error) {
    console.warn(`[studio] OBS opens its scenes as they were saved: ${errorText(error)}`);
  }
}

/** OBS has died as it began with its scenes, and could not tell which one it showed. */
export function blameFirstScene(baseDir: string, show: LastShow): void {
  const saved = readActiveCollection(baseDir);
  if (saved.ok) show.blame(programOf(saved.collection));
}

type Saved = SavedCollection['collection'];
/** The names that inputs had in the last OBS, by those in this one. */
type FormerNames = ReadonlyMap<string, string>;

const programOf = (saved: Saved) => filledText(saved.current_program_scene) ?? filledText(saved.current_scene);
const sceneNames = ({ sources }: Saved): string[] =>
  listOf(sources)
    .map(recordOf)
    .flatMap(({ id, name }) => (id === 'scene' ? (filledText(name) ?? []) : []));
const leftScene = (show: LastShow, isOurs: boolean) => (isOurs && show.isOvertaken ? undefined : show.program);

/** `isOurs`: the service's scenes have been written anew, with all edits, and one of them may have been chosen elsewhere. */
export function asLeft(collection: Saved, show: LastShow, isOurs: boolean, former: FormerNames = new Map()): Saved {
  const program = leftScene(show, isOurs);
  const { putAway } = show;
  const withItems = (holder: Saved) => {
    const settings = recordOf(holder.settings);
    if (!Array.isArray(settings.items)) return holder;
    const hasOldIds = !(isOurs && isManagedSceneName(holder.name));
    const isAway = ({ id, name }: Saved) =>
      (hasOldIds && putAway.isHidden(holder.name, id)) ||
      (program !== undefined &&
        program === holder.name &&
        putAway.isPrepared(program, former.get(String(name)) ?? String(name)));
    const items = settings.items.map(recordOf).map((item) => (isAway(item) ? { ...item, visible: false } : item));
    return { ...holder, settings: { ...settings, items } };
  };
  const { sources, groups } = collection;
  const holders = {
    sources: listOf(sources).map(recordOf).map(withItems),
    groups: listOf(groups).map(recordOf).map(withItems),
  };
  const isThere = program !== undefined && sceneNames(collection).includes(program);
  return { ...collection, ...holders, ...(isThere && { current_scene: program, current_program_scene: program }) };
}

/**
 * Corrects OBS's scene file after OBS has died, because OBS could not save the latest changes, for example that the
 * streamer had hidden a source. If the app hid the source only after OBS's restart, viewers might see the source fade
 * out.
 */
import { isDeepStrictEqual } from 'node:util';
import { errorText } from '#shared/error-text.ts';
import { filledText, listOf, recordOf } from '#shared/outside-data.ts';
import { readActiveCollection, saveCollection, type SavedCollection } from '../profile/active-collection.ts';
import type { LastCollection } from '../profile/last-collection.ts';
import type { LastShow } from './last-show.ts';

/**
 * Changes the file from which OBS reads its scenes at the next start, so that OBS opens them as the streamer left them.
 * Never throws: if the file can't be written, OBS opens the scenes as it last saved them, perhaps without the latest
 * changes.
 */
export function openAsLeft(baseDir: string, show: LastShow, isOurs: boolean, former?: FormerNames): void {
  const saved = show.isKnown ? readActiveCollection(baseDir) : undefined;
  if (!saved?.ok) return;
  const { path, collection } = saved;
  const scenes = sceneNames(collection);
  const left = leftScene(show, isOurs);
  show.begin(left !== undefined && scenes.includes(left) ? left : programOf(collection), scenes);
  show.replaceSaved(programOf(collection));
  const opened = asLeft(collection, show, isOurs, former);
  if (isDeepStrictEqual(opened, collection)) return;
  try {
    saveCollection({ path, collection: opened });
  } catch (error) {
    console.warn(
      `[studio] could not write the latest state of the scenes, OBS opens them as it saved them: ${errorText(error)}`,
    );
  }
}

/**
 * Blames the scene with which OBS started, because OBS died while it opened its scenes and could not report which scene
 * it showed.
 */
export function blameFirstScene(baseDir: string, show: LastShow): void {
  const saved = readActiveCollection(baseDir);
  if (saved.ok) show.blame(programOf(saved.collection));
}

type Saved = SavedCollection['collection'];
/** The old name of each OBS input, by the new name that the input gets at the next start of OBS. */
type FormerNames = ReadonlyMap<string, string>;

const programOf = (saved: Saved) => filledText(saved.current_program_scene) ?? filledText(saved.current_scene);
const sceneNames = ({ sources }: Saved): string[] =>
  listOf(sources)
    .map(recordOf)
    .flatMap(({ id, name }) => (id === 'scene' ? (filledText(name) ?? []) : []));
const leftScene = (show: LastShow, isOurs: boolean) => (isOurs && show.isOvertaken ? undefined : show.program);

/**
 * Hides all items that the streamer has hidden or removed in OBS. Call this function before the app adds the service's
 * scenes: if the service says that an item is visible again, the item must be visible.
 */
export function hiddenAsLeft(last: LastCollection, { putAway }: Pick<LastShow, 'putAway'>): LastCollection {
  const isHidden = (holder: Saved, { id }: Saved) => putAway.isHidden(holder.name, id);
  return { ...last, sources: new Map([...last.sources].map(([name, source]) => [name, withHidden(source, isHidden)])) };
}

function withHidden(holder: Saved, isHidden: (holder: Saved, item: Saved) => boolean): Saved {
  const settings = recordOf(holder.settings);
  if (!Array.isArray(settings.items)) return holder;
  const items = settings.items.map(recordOf);
  const left = items.map((item) => (isHidden(holder, item) ? { ...item, visible: false } : item));
  return { ...holder, settings: { ...settings, items: left } };
}

/**
 * Returns the scene collection as the streamer left it in OBS: with the same items hidden and the same scene chosen. If
 * `isOurs` is true, the app has just written the collection itself, and `hiddenAsLeft` has already hidden the items.
 */
export function asLeft(collection: Saved, show: LastShow, isOurs: boolean, former: FormerNames = new Map()): Saved {
  const program = leftScene(show, isOurs);
  const { putAway } = show;
  const isHidden = (holder: Saved, { id, name }: Saved) =>
    (!isOurs && putAway.isHidden(holder.name, id)) ||
    (program !== undefined &&
      program === holder.name &&
      putAway.isPrepared(program, former.get(String(name)) ?? String(name)));
  const { sources, groups } = collection;
  const left = (holders: unknown) => listOf(holders).map((holder) => withHidden(recordOf(holder), isHidden));
  const holders = { sources: left(sources), groups: left(groups) };
  const isThere = program !== undefined && sceneNames(collection).includes(program);
  return { ...collection, ...holders, ...(isThere && { current_scene: program, current_program_scene: program }) };
}

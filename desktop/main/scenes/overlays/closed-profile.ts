/** Lists the scenes of the studio's OBS and adds overlays to them in OBS's files, while that OBS isn't running. */
import type { AddedOverlay, OverlayPlaces } from '#protocol/bridge-records.ts';
import type { Result } from '#protocol/result.ts';
import { errorText } from '#shared/error-text.ts';
import { resolveOverlayInputName } from '#shared/overlay-names.ts';
import { filledText, finiteNumber, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { refusal } from '../../bridge/answers.ts';
import {
  canvasOfCollection,
  readActiveCollection,
  saveCollection,
  type SavedCollection,
} from '../../managed-obs/index.ts';
import { injectIntoCollection } from './inject-into-collection.ts';
import { type NewOverlayPage, overlayDefaults, overlaySettings } from './overlay-source.ts';

type Json = SavedCollection['collection'];

/** In the order in which OBS shows the scenes. */
export function listScenes(baseDir: string): Result<OverlayPlaces> {
  const saved = readActiveCollection(baseDir);
  if (!saved.ok) return saved;
  const { path, collection } = saved;
  const sceneNames = sourcesOf(collection)
    .filter(({ id }) => id === 'scene')
    .flatMap(({ name }) => filledText(name) ?? []);
  const ordered = listOf(collection.scene_order).flatMap((entry) => filledText(recordOf(entry).name) ?? []);
  const names = new Set([...ordered.filter((name) => sceneNames.includes(name)), ...sceneNames]);
  const canvas = sizeOf(canvasOfCollection(baseDir, path, collection));
  return { ok: true, via: 'disk', scenes: [...names].map((name) => ({ name })), canvas };
}

export function injectOverlay(baseDir: string, page: NewOverlayPage): Result<AddedOverlay> {
  const saved = readActiveCollection(baseDir);
  if (!saved.ok) return saved;
  const { path, collection } = saved;
  const sources = sourcesOf(collection);
  const names = sources.flatMap(({ name }) => filledText(name) ?? []);
  const inputName = resolveOverlayInputName(names, page.overlay);
  // If two sources had the same name, OBS would show the wrong source or drop one of them.
  const isTaken = sources.some(({ id, name }) => name === inputName && id !== 'browser_source');
  if (isTaken) return refusal('name_conflict');
  const box = overlayDefaults(page.overlay, sizeOf(canvasOfCollection(baseDir, path, collection)), page.size);
  const settings = overlaySettings(page, box);
  const injected = injectIntoCollection(collection, { sceneName: page.sceneName, inputName, settings, box });
  if (!injected.ok) return injected;
  try {
    saveCollection({ path, collection: injected.collection });
  } catch (error) {
    console.warn(`[studio] the overlay could not be saved: ${errorText(error)}`);
    return refusal('write_failed');
  }
  return { ok: true, via: 'disk', action: injected.action, inputName };
}

const sourcesOf = (collection: Json) => listOf(collection.sources).filter(isRecord);

const sizeOf = ({ x, y }: Json) => ({ width: finiteNumber(x) || 1920, height: finiteNumber(y) || 1080 });

/** Imports scenes from files of OBS, and exports the service's scenes to such files. */
import { forObs } from '../obs-import/for-obs.ts';
import type { Size } from '../obs-import/canvas-scaling.ts';
import { IMAGE_WITHOUT_SIZE } from '../obs-import/imported-source.ts';
import {
  ALIGN_TOP_LEFT,
  BOUNDS_SCALE_INNER,
  itemBox,
  itemSize,
  parseObsCollection,
  type ParsedObsScene,
} from '../obs-import/parse-collection.ts';
import { filledText, recordOf } from '../outside-data.ts';
import { REFERENCE_FRAME } from '../scene-schema/scene.ts';
import type { ExportItem, ExportOptions, ImportOptions } from './map.ts';
import { exportItems, uniqueName, type SceneCollection } from './scene-export.ts';
import { createSceneImport, type ImportedScene, type ImportResult, type ItemReport } from './scene-import.ts';

export interface ImportedObsScene extends ImportedScene {
  /** The same sources as in `dropped`, each with OBS's name for its kind. */
  readonly unsupported: readonly UnsupportedItem[];
}

interface UnsupportedItem extends ItemReport {
  readonly kind: string;
}

/** Throws if the JSON has no list `sources`. */
export function parseObs(json: unknown, options: ImportOptions = {}): ImportResult<ImportedObsScene> {
  const { baseCanvas, scenes } = parseObsCollection(json);
  return {
    collectionName: filledText(recordOf(json).name) ?? 'Imported (OBS)',
    baseCanvas,
    scenes: scenes.map((scene) => importScene(scene, baseCanvas, options)),
  };
}

function importScene(
  { name, isActive, items }: ParsedObsScene,
  canvas: Size,
  options: ImportOptions,
): ImportedObsScene {
  const { scene, warnings, add } = createSceneImport(canvas, options);
  const unsupported: UnsupportedItem[] = [];
  for (const item of items) {
    if (item.classification === 'camera-replaced') continue;
    // If OBS doesn't fit an image into a box, only the image file tells its size, and the import can't read that file.
    const hasSize = item.boundsType > 0 || item.browserSize;
    if (item.classification === 'unsupported' || !hasSize) {
      const reason = item.reason ?? IMAGE_WITHOUT_SIZE;
      unsupported.push({ kind: item.kind, reason, name: item.sourceName });
    } else {
      add({
        ...item,
        ...itemBox(item, itemSize(item, item.browserSize)),
        kind: item.classification,
        name: item.sourceName,
      });
    }
  }
  const dropped = unsupported.map(({ name: itemName, reason }) => ({ name: itemName, reason }));
  return { name, isActive, scene, warnings, dropped, unsupported };
}

export function buildObs(collection: SceneCollection, options: ExportOptions = {}) {
  const { name, scenes } = forObs(collection);
  // Scenes and sources need different names in OBS. A source with the name of a scene would show that scene.
  const takenNames = new Set<string>();
  const sceneNames = scenes.map((scene) => uniqueName(scene.name, takenNames));
  const itemLists = scenes.map(({ scene }) => exportItems(scene, takenNames, options));
  const sceneEntries = itemLists.map((items, index) => ({
    id: 'scene',
    name: sceneNames[index],
    settings: { items: items.map(sceneItemOf) },
  }));
  return {
    name: name || 'Vesk export',
    resolution: { x: REFERENCE_FRAME.w, y: REFERENCE_FRAME.h },
    current_program_scene: sceneNames[0] ?? '',
    sources: [...itemLists.flat().map(inputOf), ...sceneEntries],
  };
}

function inputOf({ kind, name, url, w, h }: ExportItem): object {
  return kind === 'placeholder'
    ? { id: 'color_source_v3', name, settings: { color: OPAQUE_DARK_GREY, width: w, height: h } }
    : { id: 'browser_source', name, settings: { url, width: w, height: h } };
}

const OPAQUE_DARK_GREY = 0xff202020;

function sceneItemOf({ name, x, y, w, h, visible }: ExportItem): object {
  return {
    name,
    pos: { x, y },
    bounds: { x: w, y: h },
    bounds_type: BOUNDS_SCALE_INNER,
    visible,
    scale: { x: 1, y: 1 },
    align: ALIGN_TOP_LEFT,
  };
}

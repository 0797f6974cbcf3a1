/** The result of an import, and the scene that an import fills item by item. */
import { scaleIn, type Size } from '../obs-import/canvas-scaling.ts';
import { FULL_FRAME_CAMERA, IMPORTED_AUDIO } from '../obs-import/imported-source.ts';
import type { Scene, SceneSource } from '../scene-schema/scene.ts';
import { itemToSource, type ForeignItem, type ImportOptions } from './map.ts';

export interface ImportResult<SceneResult extends ImportedScene = ImportedScene> {
  readonly collectionName: string;
  /** The canvas of the collection that was read. */
  readonly baseCanvas: Size;
  readonly scenes: readonly SceneResult[];
}

export interface ImportedScene {
  readonly name: string;
  /** Whether this is the collection's current scene. */
  readonly isActive: boolean;
  readonly scene: Scene;
  /** Items that were imported but need attention. */
  readonly warnings: readonly ItemReport[];
  /** Items that couldn't be imported. */
  readonly dropped: readonly ItemReport[];
}

export interface ItemReport {
  readonly name: string;
  readonly reason: string;
}

export interface SceneImport extends Pick<ImportedScene, 'scene' | 'warnings'> {
  /** Adds an item on top of the others. Its place is given in pixels of the other program's canvas. */
  readonly add: (item: Omit<ForeignItem, 'z'>) => void;
}

export function createSceneImport(canvas: Size, options: ImportOptions): SceneImport {
  const sources: SceneSource[] = [FULL_FRAME_CAMERA];
  const usedIds = new Set([FULL_FRAME_CAMERA.id]);
  const warnings: ItemReport[] = [];
  return {
    scene: { version: 1, sources, audio: IMPORTED_AUDIO },
    warnings,
    add(item) {
      const source = itemToSource({ ...item, ...scaleIn(item, canvas), z: sources.length }, options, usedIds);
      if (!source) return;
      sources.push(source);
      if (item.kind === 'image') warnings.push({ name: item.name, reason: 'local_file_needs_reupload' });
    },
  };
}

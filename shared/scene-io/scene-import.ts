/** The scenes from a file of OBS or Streamlabs, with messages about sources that need attention. */
import { scaleIn, type Size } from '../obs-import/canvas-scaling.ts';
import { FULL_FRAME_CAMERA, IMPORTED_AUDIO } from '../obs-import/imported-source.ts';
import type { Scene, SceneSource } from '../scene-schema/scene.ts';
import { itemToSource, type ForeignItem, type ImportOptions } from './map.ts';

export interface ImportResult<SceneResult extends ImportedScene = ImportedScene> {
  readonly collectionName: string;
  /** The size of the picture in OBS or Streamlabs. */
  readonly baseCanvas: Size;
  readonly scenes: readonly SceneResult[];
}

export interface ImportedScene {
  readonly name: string;
  /** Whether OBS or Streamlabs showed this scene when the file was saved. */
  readonly isActive: boolean;
  readonly scene: Scene;
  /** Sources that were imported but still need the streamer's attention. */
  readonly warnings: readonly ItemReport[];
  /** Sources that could not be imported. */
  readonly dropped: readonly ItemReport[];
}

export interface ItemReport {
  readonly name: string;
  readonly reason: string;
}

export interface SceneImport extends Pick<ImportedScene, 'scene' | 'warnings'> {
  /** Adds a source in front of all others. Its position and size are in pixels of the picture in OBS or Streamlabs. */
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

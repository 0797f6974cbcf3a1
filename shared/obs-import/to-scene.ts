/** Turns sources that were read from OBS into a scene as the service stores it. */
import type { Scene, SceneSource } from '../scene-schema/scene.ts';
import { scaleIn, type Size } from './canvas-scaling.ts';
import {
  FULL_FRAME_CAMERA,
  IMPORTED_AUDIO,
  importedSource,
  pageContent,
  type ImportedContent,
} from './imported-source.ts';
import { itemBox, itemSize, type ParsedObsItem } from './parse-collection.ts';

export interface ObsSelection {
  /** The first source is behind all others. */
  readonly selectedItems: readonly ParsedObsItem[];
  /** The size of the OBS canvas on which the sources were arranged. */
  readonly baseCanvas: Size;
  /** By the names of the sources. An image without a size isn't imported. */
  readonly imageSizes?: ReadonlyMap<string, Size>;
  readonly seedCameraWhenAbsent?: boolean;
}

/** For a window or game that OBS hasn't shown yet. Without a size, the streamer could not move or resize it. */
export const UNDRAWN_CAPTURE: Size = { w: 960, h: 540 };

export function toVeskScene({
  selectedItems,
  baseCanvas,
  imageSizes = new Map(),
  seedCameraWhenAbsent = true,
}: ObsSelection): Scene {
  const hasCamera = seedCameraWhenAbsent || selectedItems.some((item) => item.classification === 'camera-replaced');
  const sources: SceneSource[] = hasCamera ? [FULL_FRAME_CAMERA] : [];
  const usedIds = new Set(sources.map(({ id }) => id));
  let z = 1;
  for (const item of selectedItems) {
    const content = contentOf(item);
    const size = sizeOf(item, imageSizes);
    if (!content || !size) continue;
    const box = scaleIn(itemBox(item, size), baseCanvas);
    const place = { ...box, name: item.sourceName, z: z++, visible: item.visible };
    sources.push(importedSource(place, content, usedIds));
  }
  return { version: 1, sources, audio: IMPORTED_AUDIO };
}

/** Undefined for cameras and for sources that the service can't store. */
export function contentOf(
  item: Pick<ParsedObsItem, 'classification' | 'kind' | 'url' | 'file' | 'obsKind' | 'nativeSettings'>,
): ImportedContent | undefined {
  switch (item.classification) {
    case 'browser':
      return pageContent(item.url ?? '');
    case 'image':
      return { type: 'image', url: item.file ?? '' };
    case 'obs-native':
      return { type: 'obs-native', obsKind: item.obsKind ?? item.kind, nativeSettings: item.nativeSettings ?? {} };
    case 'camera-replaced':
    case 'unsupported':
      return undefined;
  }
}

/** Undefined for an image whose file could not be read. */
function sizeOf(item: ParsedObsItem, imageSizes: ReadonlyMap<string, Size>): Size | undefined {
  if (item.classification === 'image') {
    const native = imageSizes.get(item.sourceName);
    return native && itemSize(item, native);
  }
  const size = itemSize(item, item.browserSize);
  const isDrawn = size.w >= 1 && size.h >= 1;
  return item.classification === 'obs-native' && !isDrawn ? UNDRAWN_CAPTURE : size;
}

/** Turns items that were read from OBS into a scene of the app, laid out in the reference frame. */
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
  /** The items from the bottom of the stack to the top. */
  readonly selectedItems: readonly ParsedObsItem[];
  /** The canvas of the collection that the items come from. */
  readonly baseCanvas: Size;
  /** Native pixel size of each image, by source name. An image without a size is left out. */
  readonly imageSizes?: ReadonlyMap<string, Size>;
  /** When false, the scene has a camera only if one of the items is a camera. */
  readonly seedCameraWhenAbsent?: boolean;
}

/** The size in canvas pixels of a capture that hasn't drawn anything yet. Without a size, nobody could edit it. */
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

/** The content of the source that the item becomes; undefined if it becomes no source of its own. */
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

/** The item's size in canvas pixels; undefined for an image whose file couldn't be read. */
function sizeOf(item: ParsedObsItem, imageSizes: ReadonlyMap<string, Size>): Size | undefined {
  if (item.classification === 'image') {
    const native = imageSizes.get(item.sourceName);
    return native && itemSize(item, native);
  }
  const size = itemSize(item, item.browserSize);
  const isDrawn = size.w >= 1 && size.h >= 1;
  return item.classification === 'obs-native' && !isDrawn ? UNDRAWN_CAPTURE : size;
}

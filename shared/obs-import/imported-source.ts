/** The sources of a scene that is imported from OBS or Streamlabs. */
import { parseImageOverlayUrl, parseTextOverlayUrl } from '../scene-compile/overlay-urls.ts';
import {
  REFERENCE_FRAME,
  type BrowserSource,
  type CameraSource,
  type ImageSource,
  type ObsNativeSource,
  type Scene,
  type SceneSource,
  type TextSource,
} from '../scene-schema/scene.ts';
import type { Rect } from './canvas-scaling.ts';
import { slug } from './slug.ts';

/** Fills the whole picture behind all other sources, and replaces all cameras of the original scene. */
export const FULL_FRAME_CAMERA: CameraSource = {
  id: 'camera',
  type: 'camera',
  x: 0,
  y: 0,
  ...REFERENCE_FRAME,
  z: 0,
  visible: true,
};

export const IMPORTED_AUDIO: Scene['audio'] = { micLevel: 1, overlayLevel: 1 };

/** Tells the streamer that an image was not imported, because its size is unknown. */
export const IMAGE_WITHOUT_SIZE = 'image needs explicit size (re-add in Vesk)';

export type PageContent =
  Pick<BrowserSource, 'type' | 'url'> | Pick<ImageSource, 'type' | 'url'> | Pick<TextSource, 'type' | 'text' | 'style'>;

export type ImportedContent = PageContent | Pick<ObsNativeSource, 'type' | 'obsKind' | 'nativeSettings'>;

/** `name` is the source's name in OBS or Streamlabs. */
export interface ImportedPlace extends Rect {
  readonly name: string;
  readonly z: number;
  readonly visible: boolean;
}

/** Some of the service's web pages only show a text or an image. Such a page becomes the text or the image itself. */
export function pageContent(url: string): PageContent {
  const text = parseTextOverlayUrl(url);
  // The service would refuse the whole scene because of an empty text.
  if (text && text.text.trim() !== '') return { type: 'text', ...text };
  const image = parseImageOverlayUrl(url);
  if (image) return { type: 'image', url: image.url };
  return { type: 'browser', url };
}

/** Adds the id of the new source to `usedIds`. */
export function importedSource(place: ImportedPlace, content: ImportedContent, usedIds: Set<string>): SceneSource {
  const { name, x, y, w, h, z, visible } = place;
  const source = { id: slug(name, usedIds), obsName: name, type: content.type, x, y, w, h, z, visible };
  return Object.assign(source, content);
}

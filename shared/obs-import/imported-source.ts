/** The parts that every import of a scene from another program shares. */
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

/** Replaces all cameras of the imported scene: it fills the frame, below everything else. */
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

/** Tells the streamer why an image was not imported. */
export const IMAGE_WITHOUT_SIZE = 'image needs explicit size (re-add in Vesk)';

export type PageContent =
  Pick<BrowserSource, 'type' | 'url'> | Pick<ImageSource, 'type' | 'url'> | Pick<TextSource, 'type' | 'text' | 'style'>;

export type ImportedContent = PageContent | Pick<ObsNativeSource, 'type' | 'obsKind' | 'nativeSettings'>;

/** An item's place in the reference frame, and its name in the other program. */
export interface ImportedPlace extends Rect {
  readonly name: string;
  readonly z: number;
  readonly visible: boolean;
}

/**
 * The content of a browser source. The service draws texts and images as web pages; such a page becomes a text or an
 * image again.
 */
export function pageContent(url: string): PageContent {
  const text = parseTextOverlayUrl(url);
  // A scene with a blank text would be refused as a whole.
  if (text && text.text.trim() !== '') return { type: 'text', ...text };
  const image = parseImageOverlayUrl(url);
  if (image) return { type: 'image', url: image.url };
  return { type: 'browser', url };
}

/** Makes a source with a new id, which is added to `usedIds`. `obsName` stays the same from import to import. */
export function importedSource(place: ImportedPlace, content: ImportedContent, usedIds: Set<string>): SceneSource {
  const { name, x, y, w, h, z, visible } = place;
  const source = { id: slug(name, usedIds), obsName: name, type: content.type, x, y, w, h, z, visible };
  return Object.assign(source, content);
}

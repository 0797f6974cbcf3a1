/** Converts single sources between the service's scenes and the scenes of other programs, such as OBS. */
import type { Rect } from '../obs-import/canvas-scaling.ts';
import { importedSource, pageContent, type ImportedPlace, type PageContent } from '../obs-import/imported-source.ts';
import { textOverlayUrl } from '../scene-compile/overlay-urls.ts';
import type { SceneSource } from '../scene-schema/scene.ts';

export interface ImportOptions {
  /** The address at which the service stores images. A browser source with such an address is imported as an image. */
  readonly assetsUrl?: string | undefined;
}

export interface ExportOptions {
  /** The address of the service's website, which has a page that draws a text for OBS or Streamlabs. */
  readonly baseUrl?: string | undefined;
}

/** A source from a file of OBS or Streamlabs, already converted to a picture of 1920×1080. */
export interface ForeignItem extends ImportedPlace {
  /** Only "browser" and "image" can be imported. */
  readonly kind: string;
  readonly url?: string | undefined;
  readonly file?: string | undefined;
}

export interface ExportItem extends Rect {
  /** A "placeholder" marks the place of a camera, which the streamer has to set up in OBS or Streamlabs. */
  readonly kind: 'placeholder' | 'browser' | 'unsupported';
  readonly name: string;
  readonly url?: string;
  readonly z: number;
  readonly visible: boolean;
}

export function itemToSource(item: ForeignItem, options: ImportOptions, usedIds: Set<string>): SceneSource | undefined {
  const content = contentOf(item, options);
  return content && importedSource(item, content, usedIds);
}

function contentOf({ kind, url = '', file }: ForeignItem, { assetsUrl }: ImportOptions): PageContent | undefined {
  if (kind === 'image') return { type: 'image', url: file || url };
  if (kind !== 'browser') return undefined;
  const content = pageContent(url);
  const isAsset = content.type === 'browser' && assetsUrl && url.startsWith(assetsUrl);
  return isAsset ? { type: 'image', url } : content;
}

export function sourceToExportItem(source: SceneSource, { baseUrl = '' }: ExportOptions): ExportItem {
  const { x, y, w, h, z, visible } = source;
  const place = { x, y, w, h, z, visible };
  switch (source.type) {
    case 'camera':
      return { kind: 'placeholder', name: 'Vesk camera: set your source', ...place };
    case 'studio-input':
      return { kind: 'placeholder', name: 'Studio input — desktop feed', ...place };
    case 'text':
      return { kind: 'browser', name: textName(source.text), url: textOverlayUrl(source, w, h, baseUrl), ...place };
    case 'image':
      return { kind: 'browser', name: 'Image', url: source.url, ...place };
    case 'browser':
      return { kind: 'browser', name: 'Browser', url: source.url, ...place };
    default:
      return { kind: 'unsupported', name: source.id, ...place };
  }
}

/** The cut may leave half an emoji at the end, and OBS refuses files that contain one. */
function textName(text: string): string {
  return text.slice(0, 40).replace(/\p{Surrogate}/gu, '') || 'Text';
}

/** Turns single items of other programs' scenes into sources of the app, and back. */
import type { Rect } from '../obs-import/canvas-scaling.ts';
import { importedSource, pageContent, type ImportedPlace, type PageContent } from '../obs-import/imported-source.ts';
import { textOverlayUrl } from '../scene-compile/overlay-urls.ts';
import type { SceneSource } from '../scene-schema/scene.ts';

export interface ImportOptions {
  /** The address at which the service's own asset storage begins. Every address in it is an image. */
  readonly assetsUrl?: string | undefined;
}

export interface ExportOptions {
  /** The service's public base address, under which its text page is found. */
  readonly baseUrl?: string | undefined;
}

/** An item that was read from another program, with its place already in the reference frame. */
export interface ForeignItem extends ImportedPlace {
  /** "browser" or "image"; any other kind gives no source. */
  readonly kind: string;
  readonly url?: string | undefined;
  readonly file?: string | undefined;
}

export interface ExportItem extends Rect {
  /** A placeholder is an empty source, which the streamer sets up after the import into the other program. */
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

/** Cutting the text may leave half an emoji, which would make OBS refuse the whole file. */
function textName(text: string): string {
  return text.slice(0, 40).replace(/\p{Surrogate}/gu, '') || 'Text';
}

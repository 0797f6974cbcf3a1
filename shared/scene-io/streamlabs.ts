/** Imports scenes from files of Streamlabs Desktop, and exports the service's scenes to such files. */
import type { Size } from '../obs-import/canvas-scaling.ts';
import { slug } from '../obs-import/slug.ts';
import { asText, filledText, finiteNumber, isHttpsUrl, listOf, recordOf } from '../outside-data.ts';
import { REFERENCE_FRAME } from '../scene-schema/scene.ts';
import type { ExportItem, ExportOptions, ImportOptions } from './map.ts';
import { exportItems, type SceneCollection } from './scene-export.ts';
import { createSceneImport, type ImportedScene, type ImportResult, type ItemReport } from './scene-import.ts';

/**
 * Items of these types are skipped without a report, because `createSceneImport` already starts
 * each scene with a camera.
 */
const CAMERA_TYPES: ReadonlySet<string> = new Set(['dshow_input', 'macos_avcapture', 'av_capture_input']);
const TEXT_TYPES: ReadonlySet<string> = new Set([
  'text_gdiplus',
  'text_gdiplus_v3',
  'text_ft2_source',
  'text_ft2_source_v2',
]);

type Data = Readonly<Record<string, unknown>>;

/**
 * Reads the sources of the whole file first, because the items of a scene refer to them only by
 * id. All positions are then converted from `baseCanvas` to the service's picture.
 */
export function parseStreamlabs(json: unknown, options: ImportOptions = {}): ImportResult {
  const file = recordOf(json);
  const { baseWidth, baseHeight } = recordOf(recordOf(file.baseResolutions).horizontal ?? file.baseResolution);
  // With `||`, a width or height of 0 also gets the reference size.
  const baseCanvas = {
    w: finiteNumber(baseWidth) || REFERENCE_FRAME.w,
    h: finiteNumber(baseHeight) || REFERENCE_FRAME.h,
  };
  // If two sources have the same id, the later one wins.
  const sources = new Map(itemsOf(file.sources).map((source) => [source.id, source]));
  return {
    collectionName: filledText(file.name) ?? 'Imported (Streamlabs)',
    baseCanvas,
    scenes: itemsOf(file.scenes).map((scene) => importScene(scene, sources, baseCanvas, options)),
  };
}

const itemsOf = (container: unknown) => listOf(recordOf(container).items).map(recordOf);

function importScene(
  { name, active, sceneItems }: Data,
  sources: ReadonlyMap<unknown, Data>,
  canvas: Size,
  options: ImportOptions,
): ImportedScene {
  const { scene, warnings, add } = createSceneImport(canvas, options);
  const dropped: ItemReport[] = [];
  for (const { sourceId, sceneNodeType, x, y, scaleX, scaleY, visible } of itemsOf(sceneItems)) {
    const source = sources.get(sourceId);
    // This comes before the check for a missing source, so that a folder, which is no source
    // itself, isn't reported as dropped.
    if (sceneNodeType === 'folder' || CAMERA_TYPES.has(asText(source?.type))) continue;
    // An item without a source is reported under its `sourceId`, the only hint at what it was.
    const itemName = filledText(source ? source.name : sourceId) ?? '';
    const content = source ? contentOf(source) : { reason: 'source not found in sources list' };
    if ('reason' in content) {
      dropped.push({ name: itemName, reason: content.reason });
      continue;
    }
    const [left, w] = sideOf(x, scaleX, content.w);
    const [top, h] = sideOf(y, scaleY, content.h);
    // Only an explicit false hides a source, so an item without `visible` is shown.
    add({ ...content, name: itemName, x: left, y: top, w, h, visible: visible !== false });
  }
  return { name: filledText(name) ?? '', isActive: active === true, scene, warnings, dropped };
}

/** Along one axis. A mirrored source lies on the other side of its position, such as to the left of it. */
function sideOf(position: unknown, scale: unknown, native: number): readonly [start: number, length: number] {
  const start = finiteNumber(position) || 0;
  const length = Math.round((finiteNumber(scale) || 1) * native);
  return [Math.min(start, start + length), Math.abs(length)];
}

/**
 * The caller tells this from a failure by looking for the key `reason`, so no variant may have a
 * key of that name.
 */
type Content = Size &
  ({ readonly kind: 'browser'; readonly url: string } | { readonly kind: 'image'; readonly file: string });

/** The real size of an image is unknown, so every image counts as 1920×1080. */
function contentOf(source: Data): Content | { readonly reason: string } {
  const type = asText(source.type);
  const { url, file, width, height } = recordOf(source.settings);
  if (TEXT_TYPES.has(type)) return { reason: 'text_gdiplus not portable; re-add as Vesk text overlay' };
  if (type === 'browser_source') {
    // The service would refuse the whole scene because of a page without https or an image without a file.
    if (!isHttpsUrl(url)) return { reason: 'browser source URL must be https' };
    return { kind: 'browser', url, w: finiteNumber(width) || 1920, h: finiteNumber(height) || 1080 };
  }
  if (type === 'image_source') {
    const path = filledText(file);
    return path ? { kind: 'image', file: path, w: 1920, h: 1080 } : { reason: 'image source has no file' };
  }
  return { reason: `unsupported source type: ${type}` };
}

/**
 * All scenes share `takenNames` and `sourceIds`, since the file has a single list of sources. A
 * source that appears in two scenes is therefore written twice, such as "browser" and "browser-2".
 * Scene ids are counted separately, and scene names may repeat. The first scene becomes the active
 * one.
 */
export function buildStreamlabs({ name, scenes }: SceneCollection, options: ExportOptions = {}) {
  const takenNames = new Set<string>();
  const sourceIds = new Set<string>();
  const sceneIds = new Set<string>();
  const exported = scenes.map(({ name: sceneName, scene }, index) => {
    // `sourceOf` and `sceneItemOf` both use this id, which is what links an item to its source.
    const items = exportItems(scene, takenNames, options).map((item) => ({ ...item, id: slug(item.name, sourceIds) }));
    return { id: `scene-${slug(sceneName, sceneIds)}`, name: sceneName, active: index === 0, items };
  });
  return {
    name: name || 'Vesk export',
    baseResolution: { baseWidth: REFERENCE_FRAME.w, baseHeight: REFERENCE_FRAME.h },
    sources: { items: exported.flatMap(({ items }) => items.map(sourceOf)) },
    scenes: {
      items: exported.map(({ items, ...scene }) => ({ ...scene, sceneItems: { items: items.map(sceneItemOf) } })),
    },
  };
}

type IdentifiedItem = ExportItem & { readonly id: string };

/**
 * A placeholder becomes a capture device without settings, so its size isn't written. Texts and
 * images are web pages here, like browser sources, and carry their size as the size of the page.
 */
function sourceOf({ id, kind, name, url = '', w, h }: IdentifiedItem): object {
  const content =
    kind === 'placeholder'
      ? { type: 'dshow_input', settings: {} }
      : { type: 'browser_source', settings: { url, width: w, height: h } };
  return { id, name, ...content, volume: 1, muted: false, filters: { items: [] } };
}

/**
 * The scale stays 1 because the page in `sourceOf` already has the final width and height. On
 * import, `sideOf` multiplies that size by 1 and gets the same box back.
 */
function sceneItemOf({ id, x, y, visible }: IdentifiedItem): object {
  return {
    id: `item-${id}`,
    sourceId: id,
    sceneNodeType: 'item',
    x,
    y,
    scaleX: 1,
    scaleY: 1,
    visible,
    locked: false,
    rotation: 0,
    crop: { top: 0, bottom: 0, left: 0, right: 0 },
  };
}

/** The picture formats ("canvases") in which a stream can be sent, such as landscape and portrait. */
import { filledText, isCount, isRecord, listOf, recordOf } from '../outside-data.ts';
import type { CanvasSpec, Size } from './canvas.ts';
import { DEFAULT_CANVAS_ID } from './codec-caps.ts';

export { DEFAULT_CANVAS_ID };

export const LANDSCAPE_SPEC: CanvasSpec = Object.freeze({
  id: DEFAULT_CANVAS_ID,
  label: 'Landscape (16:9)',
  aspect: '16:9',
  width: 1920,
  height: 1080,
  mode: 'crop',
  cropAnchor: 'center',
});

/** In the order in which the streamer sees them. */
export const CANVAS_PRESETS: readonly CanvasSpec[] = Object.freeze([
  LANDSCAPE_SPEC,
  Object.freeze({
    id: 'portrait',
    label: 'Portrait (9:16)',
    aspect: '9:16',
    width: 1080,
    height: 1920,
    mode: 'crop',
    cropAnchor: 'center',
  }),
]);

export function parseResolution(res: unknown): Size | null {
  const [, width, height] = (typeof res === 'string' && /^\s*(\d+)\s*x\s*(\d+)\s*$/i.exec(res)) || [];
  const size = { width: Number(width), height: Number(height) };
  return isCount(size.width) && isCount(size.height) ? size : null;
}

/** `registry` holds the user's own formats as stored. A format with the id of a built-in format replaces it. */
export function listCanvasSpecs(registry?: unknown): CanvasSpec[] {
  const specs = new Map(CANVAS_PRESETS.map((preset) => [preset.id, { ...preset }]));
  for (const row of listOf(registry)) {
    const id = isRecord(row) && filledText(row.id);
    if (id) specs.set(id, _normalize({ ...row, id }));
  }
  return [...specs.values()];
}

/** For an unknown id, returns the landscape format, which the user's own formats can't replace. */
export function getCanvasSpec(canvasId?: string | null, registry?: unknown): CanvasSpec {
  const own = isDefaultCanvas(canvasId) ? undefined : listCanvasSpecs(registry).find(({ id }) => id === canvasId);
  return own ?? { ...LANDSCAPE_SPEC };
}

export function isKnownCanvas(canvasId?: string | null, registry?: unknown): boolean {
  return isDefaultCanvas(canvasId) || listCanvasSpecs(registry).some(({ id }) => id === canvasId);
}

function isDefaultCanvas(canvasId?: string | null): boolean {
  return !canvasId || canvasId === DEFAULT_CANVAS_ID;
}

interface CanvasRow extends Readonly<Record<string, unknown>> {
  readonly id?: string | number | null;
  readonly canvas_id?: string | number | null;
}

/** Some stored fields may be spelled in two ways, such as `cropAnchor` and `crop_anchor`. */
export function _normalize(row: CanvasRow): CanvasSpec {
  const id = String(row.id ?? row.canvas_id ?? '');
  return {
    id,
    label: filledText(row.label) ?? id,
    aspect: filledText(row.aspect) ?? LANDSCAPE_SPEC.aspect,
    width: finite(row.width) ?? LANDSCAPE_SPEC.width,
    height: finite(row.height) ?? LANDSCAPE_SPEC.height,
    mode: filledText(row.mode) ?? LANDSCAPE_SPEC.mode,
    cropAnchor: filledText(row.cropAnchor) ?? filledText(row.crop_anchor) ?? LANDSCAPE_SPEC.cropAnchor,
  };
}

function finite(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

/** The size that the program needs so that no destination's picture has to be scaled up. */
export function maxCanvasResolution(destinations: unknown, registry?: unknown): Size {
  let { width, height } = getCanvasSpec(DEFAULT_CANVAS_ID, registry);
  for (const row of listOf(destinations)) {
    const wanted = parseResolution(recordOf(row).resolution);
    if (!wanted) continue;
    width = Math.max(width, wanted.width);
    height = Math.max(height, wanted.height);
  }
  return { width, height };
}

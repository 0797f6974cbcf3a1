/** The canvases that a stream can be framed to, and the reading of resolutions such as "1280x720". */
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

/** The built-in canvases, in the order in which a picker shows them. */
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

/** `registry` holds the user's own canvases as they are stored. A canvas with a built-in id replaces that preset. */
export function listCanvasSpecs(registry?: unknown): CanvasSpec[] {
  const specs = new Map(CANVAS_PRESETS.map((preset) => [preset.id, { ...preset }]));
  for (const row of listOf(registry)) {
    const id = isRecord(row) && filledText(row.id);
    if (id) specs.set(id, _normalize({ ...row, id }));
  }
  return [...specs.values()];
}

/** An unknown id gives the landscape canvas, which no registry can change. */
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

/** Completes a stored canvas row, in either spelling of its fields. */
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

/** The size to compose at so that every destination's own resolution is a downscale. */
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

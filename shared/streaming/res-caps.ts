/** How large a picture each platform accepts, and for which destinations the program is too large. */
import { listOf, recordOf } from '../outside-data.ts';
import { parseResolution } from './canvas-specs.ts';
import { shortEdge, type Size } from './canvas.ts';

export const HI_RES_HEIGHT = 1440;

/** All platforms that a destination may have. `maxIngestHeight` must know each of them. */
export const EXPLICIT_CAP_PLATFORMS: readonly string[] = ['twitch', 'youtube', 'kick', 'tiktok', 'custom'];

interface Approval {
  readonly hiResApproved?: unknown;
  readonly hi_res_approved?: unknown;
}

export interface ResolutionVerdict {
  readonly id: unknown;
  readonly platform: string;
  /**
   * "ok": the program fits. "ok-rendition": it is too large, but the destination gets a smaller copy. "mismatch":
   * neither the program nor a copy fits.
   */
  readonly verdict: 'ok' | 'ok-rendition' | 'mismatch';
  /** The shorter side of the largest picture that the platform accepts. Infinity if the platform has no limit. */
  readonly capHeight: number;
  /** Tells the streamer why the program doesn't fit. Null if it fits. */
  readonly reason: string | null;
}

export interface ResolutionReport {
  readonly destinations: readonly ResolutionVerdict[];
  readonly hasMismatch: boolean;
  /** The largest height that all destinations accept. Null if none of them has a limit. */
  readonly lowestCommonHeight: number | null;
}

export function is1440pCapable(platform: unknown, hiResApproved?: unknown): boolean {
  return platform === 'youtube' || platform === 'custom' || (platform === 'twitch' && Boolean(hiResApproved));
}

export function activeIs1440p(height: unknown): boolean {
  return Number(height) >= HI_RES_HEIGHT;
}

export function filterFor1440p<D extends Approval & { readonly platform?: unknown }>(
  destinations: readonly D[],
  height: unknown,
): D[] {
  if (!activeIs1440p(height)) return [...destinations];
  return destinations.filter((destination) => is1440pCapable(destination.platform, isApproved(destination)));
}

function isApproved({ hiResApproved, hi_res_approved }: Approval): boolean {
  return Boolean(hiResApproved ?? hi_res_approved);
}

/** An unknown platform has no limit, so that no destination is refused on a guess. */
export function maxIngestHeight(platform: string, opts: { readonly hiResApproved?: boolean } = {}): number {
  switch (platform.toLowerCase()) {
    case 'youtube':
      return 2160;
    case 'twitch':
      return opts.hiResApproved ? 1440 : 1080;
    case 'kick':
    case 'tiktok':
      return 1080;
    default:
      return Infinity;
  }
}

export function resolutionMismatch(
  canvas: { readonly width?: unknown; readonly height?: unknown } | null | undefined,
  destinations: unknown,
): ResolutionReport {
  const size = { width: Number(canvas?.width) || 0, height: Number(canvas?.height) || 0 };
  const verdicts = listOf(destinations).map((row) => verdictOn(recordOf(row), size));
  const lowest = Math.min(...verdicts.map(({ capHeight }) => capHeight));
  return {
    destinations: verdicts,
    hasMismatch: verdicts.some(({ verdict }) => verdict === 'mismatch'),
    lowestCommonHeight: Number.isFinite(lowest) ? lowest : null,
  };
}

function verdictOn(row: Readonly<Record<string, unknown>>, canvas: Size): ResolutionVerdict {
  const platform = typeof row.platform === 'string' ? row.platform : '';
  const capHeight = maxIngestHeight(platform, { hiResApproved: isApproved(row) });
  const judged = { id: row.id ?? row.destinationId, platform, capHeight, reason: null };
  const activeHeight = shortEdge(canvas);
  if (activeHeight <= capHeight) return { ...judged, verdict: 'ok' };

  const output = parseResolution(row.resolution);
  // The app can make the program smaller for a destination, but never larger.
  const isDownscale = output && output.width <= canvas.width && output.height <= canvas.height;
  if (isDownscale && shortEdge(output) <= capHeight) return { ...judged, verdict: 'ok-rendition' };
  return {
    ...judged,
    verdict: 'mismatch',
    reason: `${activeHeight}p canvas exceeds ${platform}'s ${capHeight}p max ingest and no in-cap output is set`,
  };
}

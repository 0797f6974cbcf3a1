/** Plans which destinations get the program from this PC: the streamer's list, less those that can't take it. */
import type { SkippedDestination } from '#protocol/streaming-snapshot.ts';
import type { AudioMatrixConfig } from '#shared/audio/audio-matrix.ts';
import { resolveDestAudioPlans } from '#shared/audio/audio-plan.ts';
import { errorText } from '#shared/error-text.ts';
import { shortEdge, type Size } from '#shared/streaming/canvas.ts';
import type { DestinationKey, DestinationRecord, ResolvedDestination } from '#shared/streaming/destination.ts';
import { activeIs1440p } from '#shared/streaming/res-caps.ts';
import type { Renditions } from '../engine/parts.ts';
import { skipMasterFedExemptDests, splitDestinationsForCanvas } from './resolution-gate.ts';

export interface PlanRequest {
  /** "__list__" answers the destination list, an id that destination's key; null where it could not be read. */
  readonly fetchKeys: (idOrList: string | number) => Promise<DestinationRecord[] | DestinationKey | null>;
  /** The broadcast that this plan is for may still go out; asked after every wait. */
  readonly isPermitted: () => boolean;
  readonly masterUrl: string;
  /** Size of the main program, as the switcher keeps it. */
  readonly canvas: Size | null;
  /** Size of a main program that comes without the switcher. */
  readonly readProgramSize: () => Promise<Size | null>;
  /** Addresses of the other canvases' pictures, by canvas id. */
  readonly canvasSources: ReadonlyMap<string, string>;
  readonly audioMatrix: AudioMatrixConfig | null;
  readonly audioTrackCount: number;
  readonly renditions: Renditions;
}

export type DestinationPlan =
  | { outcome: 'planned'; destinations: ResolvedDestination[]; skipped: SkippedDestination[] }
  /** `canRetry`: the service could not be asked, and may answer later. */
  | { outcome: 'failed'; message: string; canRetry: boolean; skipped: SkippedDestination[] }
  | { outcome: 'withdrawn' };

export async function planDestinations(request: PlanRequest): Promise<DestinationPlan> {
  const list = await request.fetchKeys('__list__');
  if (!request.isPermitted()) return { outcome: 'withdrawn' };
  if (!Array.isArray(list)) {
    return failed('Could not read your destinations from Vesk.Stream. Trying again.', { canRetry: true });
  }

  const enabled = list.filter(({ isEnabled }) => isEnabled === true);
  // Destinations on another canvas aren't limited by the main one's size.
  const getMainPicture = enabled.filter(({ canvasId }) => !canvasId || !request.canvasSources.has(canvasId));
  const { skipped, renditionExemptIds } = splitDestinationsForCanvas(getMainPicture, request.canvas);
  const kept = enabled.filter(({ id }) => !skipped.some((row) => row.id === id));
  const height = request.canvas ? shortEdge(request.canvas) : 0;
  logGate(skipped, enabled.length, request.canvas);
  if (kept.length === 0) {
    return skipped.length > 0
      ? failed(
          `All destinations were skipped by the resolution gate (${height}p canvas) — set a lower output on them, lower your canvas, or use cloud studio.`,
          { skipped },
        )
      : failed('No enabled destinations. Add one in Settings → Streaming on Vesk.Stream.');
  }

  const resolved = await resolveKeys(kept, request);
  if (!resolved) return { outcome: 'withdrawn' };
  if (resolved.length === 0) {
    return failed('No destinations could be resolved (all returned errors).', { canRetry: true, skipped });
  }

  const programSize = request.canvas ?? (await request.readProgramSize());
  if (!request.isPermitted()) return { outcome: 'withdrawn' };
  const served = withRenditions(withAudioPlans(resolved, request), programSize, request);
  const { kept: destinations, skipped: demoted } = skipMasterFedExemptDests(served, renditionExemptIds);
  if (demoted.length > 0) {
    console.warn(`[streaming] no copy in their own size, skipped: ${demoted.map(nameOf).join(', ')}`);
  }
  if (destinations.length === 0) {
    return failed(
      `All destinations were skipped — rendition planning failed at the ${height}p canvas (set a lower output on them, lower your canvas, or use cloud studio).`,
      { skipped: [...skipped, ...demoted] },
    );
  }
  return { outcome: 'planned', destinations, skipped: [...skipped, ...demoted] };
}

function failed(
  message: string,
  { canRetry = false, skipped = [] }: { canRetry?: boolean; skipped?: SkippedDestination[] } = {},
): DestinationPlan {
  return { outcome: 'failed', message, canRetry, skipped };
}

/** Each destination with its key; one without a usable key is left out. Undefined when the broadcast was withdrawn. */
async function resolveKeys(
  destinations: readonly DestinationRecord[],
  { fetchKeys, isPermitted }: PlanRequest,
): Promise<ResolvedDestination[] | undefined> {
  const resolved: ResolvedDestination[] = [];
  for (const destination of destinations) {
    const key = await fetchKeys(destination.id);
    if (!isPermitted()) return undefined;
    if (key && !Array.isArray(key) && key.serverUrl && key.streamKey) {
      resolved.push({ ...destination, resolvedKey: key });
    }
  }
  return resolved;
}

function withAudioPlans(destinations: ResolvedDestination[], request: PlanRequest): ResolvedDestination[] {
  const { audioMatrix, audioTrackCount } = request;
  if (!audioMatrix) return destinations;
  const plans = resolveDestAudioPlans({
    buses: audioMatrix.buses,
    cells: audioMatrix.cells,
    destinations,
    audioTrackCount,
  });
  return destinations.map((destination) => {
    const audioPlan = plans.get(String(destination.id));
    return audioPlan ? { ...destination, audioPlan } : destination;
  });
}

function withRenditions(
  destinations: ResolvedDestination[],
  programSize: Size | null,
  { renditions, masterUrl, audioTrackCount }: PlanRequest,
): ResolvedDestination[] {
  try {
    const sources = renditions.serve(
      destinations,
      masterUrl,
      programSize && activeIs1440p(shortEdge(programSize)) ? programSize : null,
    );
    if (sources.size > 0 && audioTrackCount > 1) {
      console.warn('[streaming] destinations with a copy of their own get the full mix instead of their audio track');
    }
    return destinations.map((destination) => {
      const renditionSourceUrl = sources.get(String(destination.id));
      return renditionSourceUrl ? { ...destination, renditionSourceUrl } : destination;
    });
  } catch (error) {
    console.warn(`[streaming] rendition fan-out plan failed (every dest reads the master): ${errorText(error)}`);
    renditions.stopAll();
    return destinations;
  }
}

function logGate(skipped: readonly SkippedDestination[], enabled: number, canvas: Size | null): void {
  if (skipped.length === 0 || !canvas) return;
  console.log(
    `[streaming] 1440p gate: kept ${enabled - skipped.length}/${enabled} destination(s) ` +
      `(canvas ${canvas.width}x${canvas.height}; skipped ${skipped.map(nameOf).join(', ')} — no in-cap output; reasons recorded in snapshot)`,
  );
}

function nameOf({ platform, id }: SkippedDestination): string {
  return platform || String(id);
}

/**
 * Decides which of the streamer's destinations get the program from this PC, and leaves out those that can't take it.
 */
import type { SkippedDestination } from '#protocol/streaming-snapshot.ts';
import type { AudioMatrixConfig } from '#shared/audio/audio-matrix.ts';
import { resolveDestAudioPlans } from '#shared/audio/audio-plan.ts';
import { errorText } from '#shared/error-text.ts';
import { shortEdge, type Size } from '#shared/streaming/canvas.ts';
import type { DestinationAnswer, DestinationRecord, ResolvedDestination } from '#shared/streaming/destination.ts';
import type { Renditions } from '../engine/parts.ts';
import type { AskService } from './destination-answers.ts';
import { skipMasterFedExemptDests, skippedRow, splitDestinationsForCanvas } from './resolution-gate.ts';

export interface PlanRequest {
  /**
   * Asks the service a question. The answer to "__list__" is the list of destinations, and the answer to a
   * destination's id is the key of this destination.
   */
  readonly ask: AskService;
  /** Tells whether the broadcast may still go on air. Called again after each wait for an answer of the service. */
  readonly isPermitted: () => boolean;
  readonly masterUrl: string;
  /** The size of the program that comes from the switcher. Null if there is no switcher. */
  readonly canvas: Size | null;
  /** Finds out the size of a program that doesn't come from the switcher. */
  readonly readProgramSize: () => Promise<Size | null>;
  /** The local addresses of extra versions of the program, such as a portrait one, by the id of the picture format. */
  readonly canvasSources: ReadonlyMap<string, string>;
  readonly audioMatrix: AudioMatrixConfig | null;
  readonly audioTrackCount: number;
  readonly renditions: Renditions;
}

export interface PlannedDestinations {
  readonly outcome: 'planned';
  readonly destinations: readonly ResolvedDestination[];
  /** Whether the keys of some destinations could not be read from the service. A later attempt may get these keys. */
  readonly canRetry: boolean;
  readonly skipped: readonly SkippedDestination[];
}

export type DestinationPlan =
  | PlannedDestinations
  | { outcome: 'failed'; message: string; canRetry: boolean; skipped: SkippedDestination[]; isListUnread?: true }
  | { outcome: 'withdrawn' };

const KEY_UNREAD = 'Its stream key could not be read from Vesk.Stream. Trying again.';

export async function planDestinations(request: PlanRequest): Promise<DestinationPlan> {
  const list = await request.ask('__list__');
  if (!request.isPermitted()) return { outcome: 'withdrawn' };
  if (!Array.isArray(list)) {
    const message = 'Could not read your destinations from Vesk.Stream. Trying again.';
    return { outcome: 'failed', message, canRetry: true, skipped: [], isListUnread: true };
  }

  const enabled = list.filter(({ isEnabled }) => isEnabled === true);
  // Destinations with a picture of their own, such as portrait, are not limited by the size of the main picture.
  const getMainPicture = enabled.filter(({ canvasId }) => !canvasId || !request.canvasSources.has(canvasId));
  const { skipped: tooLarge, renditionExemptIds } = splitDestinationsForCanvas(getMainPicture, request.canvas);
  const kept = enabled.filter(({ id }) => !tooLarge.some((row) => row.id === id));
  const height = request.canvas ? shortEdge(request.canvas) : 0;
  logGate(tooLarge, enabled.length, request.canvas);
  if (kept.length === 0) {
    return tooLarge.length > 0
      ? failed(
          `All destinations were skipped by the resolution gate (${height}p canvas) — set a lower output on them, lower your canvas, or use cloud studio.`,
          { skipped: tooLarge },
        )
      : failed('No enabled destinations. Add one in Settings → Streaming on Vesk.Stream.');
  }

  const keys = await Promise.all(kept.map(({ id }) => request.ask(id)));
  if (!request.isPermitted()) return { outcome: 'withdrawn' };
  const resolved = kept.flatMap((destination, index) => withKey(destination, keys[index]) ?? []);
  const unread = kept.filter((_, index) => keys[index] === undefined);
  const skipped = [...tooLarge, ...unread.map((destination) => skippedRow(destination, KEY_UNREAD))];
  if (resolved.length === 0) {
    return failed('No destinations could be resolved (all returned errors).', { canRetry: true, skipped });
  }

  const programSize = request.canvas ?? (await request.readProgramSize());
  if (!request.isPermitted()) return { outcome: 'withdrawn' };
  const served = withRenditions(withAudioPlans(resolved, request), programSize, request);
  const { kept: destinations, skipped: demoted } = skipMasterFedExemptDests(served, renditionExemptIds);
  if (demoted.length > 0) {
    console.warn(`[streaming] skipped, since no smaller copy could be made: ${demoted.map(nameOf).join(', ')}`);
  }
  if (destinations.length === 0) {
    return failed(
      `All destinations were skipped — rendition planning failed at the ${height}p canvas (set a lower output on them, lower your canvas, or use cloud studio).`,
      { canRetry: unread.length > 0, skipped: [...skipped, ...demoted] },
    );
  }
  return { outcome: 'planned', destinations, canRetry: unread.length > 0, skipped: [...skipped, ...demoted] };
}

function failed(
  message: string,
  { canRetry = false, skipped = [] }: { canRetry?: boolean; skipped?: SkippedDestination[] } = {},
): DestinationPlan {
  return { outcome: 'failed', message, canRetry, skipped };
}

/** Adds the key to a destination. Returns undefined if the key can't be used; the destination is then left out. */
function withKey(destination: DestinationRecord, key: DestinationAnswer | undefined): ResolvedDestination | undefined {
  const isUsable = key && !Array.isArray(key) && key.serverUrl && key.streamKey;
  return isUsable ? { ...destination, resolvedKey: key } : undefined;
}

function withAudioPlans(destinations: ResolvedDestination[], request: PlanRequest): ResolvedDestination[] {
  const { audioMatrix, audioTrackCount } = request;
  if (!audioMatrix) return destinations;
  const plans = resolveDestAudioPlans({
    buses: audioMatrix.buses,
    cells: audioMatrix.cells,
    // Takes all destinations into account, even disabled ones, because the studio has an audio track for each of them.
    destinations: audioMatrix.destinations,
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
    const sources = renditions.serve(destinations, masterUrl, programSize);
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

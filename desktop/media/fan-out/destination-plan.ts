/** Which of the streamer's destinations get the program from this PC, and which are left out. */
import type { SkippedDestination } from '#protocol/streaming-snapshot.ts';
import type { AudioMatrixConfig } from '#shared/audio/audio-matrix.ts';
import { resolveDestAudioPlans } from '#shared/audio/audio-plan.ts';
import { errorText } from '#shared/error-text.ts';
import { shortEdge, type Size } from '#shared/streaming/canvas.ts';
import type { ResolvedDestination } from '#shared/streaming/destination.ts';
import type { Renditions } from '../engine/parts.ts';
import { skipMasterFedExemptDests, skippedRow, splitDestinationsForCanvas } from './resolution-gate.ts';
import type { ProgramSource } from './send-plan.ts';
import type { WantedDestination } from './wanted-destinations.ts';

export interface PlanRequest extends Pick<ProgramSource, 'canvasSources' | 'audioTrackCount'> {
  /** Undefined if the destinations could not be read from the service. */
  readonly wanted: readonly WantedDestination[] | undefined;
  /** Asked again after each wait, because a Stop may have come. */
  readonly isPermitted: () => boolean;
  readonly masterUrl: string;
  /** The size of the switcher's program. Null without the switcher. */
  readonly canvas: Size | null;
  /** For a program that doesn't come from the switcher. */
  readonly readProgramSize: () => Promise<Size | null>;
  readonly audioMatrix: AudioMatrixConfig | null;
  readonly renditions: Pick<Renditions, 'serve' | 'stopAll'>;
}

export interface PlannedDestinations {
  readonly outcome: 'planned';
  readonly destinations: readonly ResolvedDestination[];
  readonly skipped: readonly SkippedDestination[];
}

export interface FailedPlan {
  /** "unread" if the app couldn't learn which destinations are turned on. Those that are on air then stay on air. */
  readonly outcome: 'failed' | 'unread';
  readonly message: string;
  readonly canRetry: boolean;
  readonly skipped: readonly SkippedDestination[];
}

export type DestinationPlan = PlannedDestinations | FailedPlan | { outcome: 'withdrawn' };

const KEY_UNREAD = 'Its stream key could not be read from Vesk.Stream. Trying again.';
const ENTER_KEY =
  'Vesk.Stream does not hand out its stream key. The app goes on asking. ' +
  'If that does not help, enter the key again in Settings → Streaming on Vesk.Stream.';

export async function planDestinations(request: PlanRequest): Promise<DestinationPlan> {
  const { wanted } = request;
  if (!request.isPermitted()) return { outcome: 'withdrawn' };
  if (!wanted) return unreadPlan('Could not read your destinations from Vesk.Stream. Trying again.');

  // Destinations with a picture of their own, such as portrait, are not limited by the size of the main picture.
  const getMainPicture = wanted.filter(({ canvasId }) => !canvasId || !request.canvasSources.has(canvasId));
  const { skipped: tooLarge, renditionExemptIds } = splitDestinationsForCanvas(getMainPicture, request.canvas);
  const kept = wanted.filter(({ id }) => !tooLarge.some((row) => row.id === id));
  const height = request.canvas ? shortEdge(request.canvas) : 0;
  logGate(tooLarge, wanted.length, request.canvas);
  if (kept.length === 0) {
    return tooLarge.length > 0
      ? failed(
          `All destinations were skipped by the resolution gate (${height}p canvas) — set a lower output on them, lower your canvas, or use cloud studio.`,
          { skipped: tooLarge },
        )
      : failed('No enabled destinations. Add one in Settings → Streaming on Vesk.Stream.');
  }

  const resolved = kept.flatMap(({ key, ...destination }) => (key ? { ...destination, resolvedKey: key } : []));
  const unread = kept.filter(({ key }) => key === undefined);
  const skipped = [...tooLarge, ...unread.map((destination) => skippedRow(destination, KEY_UNREAD, ENTER_KEY))];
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
  return { outcome: 'planned', destinations, skipped: [...skipped, ...demoted] };
}

export function unreadPlan(message: string): FailedPlan {
  return { outcome: 'unread', message, canRetry: true, skipped: [] };
}

function failed(
  message: string,
  { canRetry = false, skipped = [] }: Partial<Pick<FailedPlan, 'canRetry' | 'skipped'>> = {},
): FailedPlan {
  return { outcome: 'failed', message, canRetry, skipped };
}

function withAudioPlans(destinations: ResolvedDestination[], request: PlanRequest): ResolvedDestination[] {
  const { audioMatrix, audioTrackCount } = request;
  if (!audioMatrix) return destinations;
  const plans = resolveDestAudioPlans({
    buses: audioMatrix.buses,
    cells: audioMatrix.cells,
    // The studio has an audio track for each destination, even for a disabled one.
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

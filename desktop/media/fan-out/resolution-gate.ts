/** Leaves out destinations whose platform can't take the program's size, unless they get a smaller copy. */
import type { SkippedDestination } from '#protocol/streaming-snapshot.ts';
import { shortEdge, type Size } from '#shared/streaming/canvas.ts';
import type { DestinationRecord, ResolvedDestination } from '#shared/streaming/destination.ts';
import { activeIs1440p, resolutionMismatch } from '#shared/streaming/res-caps.ts';

const SMALLER = 'Set a lower output for it in Settings → Streaming on Vesk.Stream, or choose a smaller canvas.';

export interface GateResult {
  readonly kept: DestinationRecord[];
  readonly skipped: SkippedDestination[];
  /** These destinations can't take the full picture, but can get a smaller copy. */
  readonly renditionExemptIds: string[];
}

export function splitDestinationsForCanvas(
  destinations: readonly DestinationRecord[],
  canvas: Size | null,
): GateResult {
  const result: GateResult = { kept: [], skipped: [], renditionExemptIds: [] };
  const height = canvas ? shortEdge(canvas) : 0;
  if (!activeIs1440p(height)) return { ...result, kept: [...destinations] };

  const verdicts = resolutionMismatch(canvas, destinations).destinations;
  destinations.forEach((destination, index) => {
    const { verdict, capHeight } = verdicts[index] ?? { verdict: 'ok', capHeight: Infinity };
    if (verdict === 'mismatch') {
      const reason = `${height}p canvas — set a ${capHeight}p output on this destination, lower your canvas, or use cloud studio`;
      const advice = `It takes at most ${capHeight}p from you, but your picture has ${height}p. ${SMALLER}`;
      result.skipped.push(skippedRow(destination, reason, advice));
      return;
    }
    result.kept.push(destination);
    if (verdict === 'ok-rendition') result.renditionExemptIds.push(String(destination.id));
  });
  return result;
}

/** Without their smaller copy, these destinations would get the full picture, which they can't take. */
export function skipMasterFedExemptDests(
  destinations: readonly ResolvedDestination[],
  renditionExemptIds: readonly string[],
): { kept: ResolvedDestination[]; skipped: SkippedDestination[] } {
  const isFedMaster = (destination: ResolvedDestination) =>
    renditionExemptIds.includes(String(destination.id)) && !destination.renditionSourceUrl;
  return {
    kept: destinations.filter((destination) => !isFedMaster(destination)),
    skipped: destinations
      .filter(isFedMaster)
      .map((destination) =>
        skippedRow(
          destination,
          'rendition planning failed — skipped to avoid sending an unsupported resolution',
          `The app could not make the smaller picture that it needs. ${SMALLER}`,
        ),
      ),
  };
}

export function skippedRow(
  { id, platform = '', label = '' }: DestinationRecord,
  reason: string,
  advice: string,
): SkippedDestination {
  return { id, platform, label, reason, advice };
}

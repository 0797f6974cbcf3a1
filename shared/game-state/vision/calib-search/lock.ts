/** Decides whether the last results of a search agree, so that the place of a banner on the screen is certain. */
import { isRecord, listOf, recordOf } from '../../../outside-data.ts';
import { readFinite, readNumber } from '../numbers.ts';
import { LOCK_JITTER_PX, LOCK_SIGHTINGS, SCALE_MARGIN_FLOOR } from './constants.ts';
import { toThousandths } from './ladder.ts';
import type { ChannelTransform } from './places.ts';

/**
 * The checks run in a fixed order and the first one that fails gives the reason, so a refusal says
 * nothing about the later checks.
 */
type Refusal =
  | 'no_calibration'
  | 'too_few'
  | 'unstable_offset'
  | 'below_reject'
  | 'below_manual_floor'
  | 'dims_changed'
  | 'unstable_scale';

/**
 * Testing `locked` is enough for TypeScript to know whether `transform` is there or null.
 */
export type LockVerdict =
  | {
      readonly locked: true;
      readonly transform: ChannelTransform & { readonly rAtLock: number };
      readonly reason: 'ok';
      /** Whether the banner's place is certain, but not yet its size. */
      readonly scaleAdvisory: boolean;
    }
  | { readonly locked: false; readonly transform: null; readonly reason: Refusal; readonly scaleAdvisory: false };

/** How well a place that the streamer has marked must match the banner. A wrong mark is noticed that way. */
export function manualAcceptFloor(signal: unknown): number {
  const { calibration, confirm } = recordOf(signal);
  const { threshold } = recordOf(confirm);
  const reject = readFinite(recordOf(calibration).rReject);
  const accept = readFinite(recordOf(calibration).rAccept);
  if (Number.isNaN(reject)) return NaN;
  // With 0.5 for `rReject` and 0.7 for `rAccept`, the middle is 0.6, and a `threshold` of 0.65
  // raises the result to 0.65. Without a usable `rAccept` the comparison is false and `reject` is
  // used, so the result is never below `reject`.
  const middle = accept > reject ? (reject + accept) / 2 : reject;
  return Math.max(middle, Number.isFinite(threshold) ? Number(threshold) : reject);
}

/** A bad result counts until three newer results have replaced it. */
export function lockCriterion(sightings: unknown, signal: unknown, opts?: { readonly manual?: unknown }): LockVerdict {
  const { calibration, scaleMarginFloor } = recordOf(signal);
  const reject = readFinite(recordOf(calibration).rReject);
  if (Number.isNaN(reject)) return refuse('no_calibration');
  const isManual = Boolean(recordOf(opts).manual);
  const floor = isManual ? manualAcceptFloor(signal) : reject;
  // The newest results are expected at the end of the list.
  const run = listOf(sightings).slice(-LOCK_SIGHTINGS);
  if (run.length < LOCK_SIGHTINGS) return refuse('too_few');
  for (const sighting of run) {
    if (!isRecord(sighting)) return refuse('too_few');
    if (Number.isNaN(readFinite(sighting.dx) + readFinite(sighting.dy))) return refuse('unstable_offset');
    // The negated comparison also refuses a score that can't be read, because comparing NaN gives
    // false.
    if (!(readFinite(sighting.r) >= floor)) return refuse(isManual ? 'below_manual_floor' : 'below_reject');
  }

  const values = (name: string) => run.map((sighting) => readNumber(recordOf(sighting)[name]));
  const [widths, heights] = [values('frameW').map(Math.floor), values('frameH').map(Math.floor)];
  // Offsets are in pixels of one picture size, so they can't be compared across sizes. A size that
  // can't be read becomes NaN, which `areEqual` refuses too.
  if (!areEqual(widths) || !areEqual(heights)) return refuse('dims_changed');
  const [dx, dy] = [values('dx'), values('dy')];
  // The whole run counts, not just neighbours: 10, 11, 10 passes, but 10, 11, 12 has a spread of 2
  // and is refused.
  if (spread(dx) > LOCK_JITTER_PX || spread(dy) > LOCK_JITTER_PX) return refuse('unstable_offset');

  const marginFloor = Number.isFinite(scaleMarginFloor) ? Number(scaleMarginFloor) : SCALE_MARGIN_FLOOR;
  // One low or unreadable margin is enough to make the size uncertain for the whole run.
  const isTrusted = values('margin').every((margin) => margin >= marginFloor);
  const [scalesX, scalesY] = [values('scaleX').map(toThousandths), values('scaleY').map(toThousandths)];
  const isAgreed = areEqual(scalesX) && areEqual(scalesY);
  // Differing sizes only prevent a lock if every margin is good. Otherwise the place is still
  // locked, and `scaleAdvisory` tells the caller not to rely on the size.
  if (isTrusted && !isAgreed) return refuse('unstable_scale');
  // Falls back to the original size, 1, if the results disagree or their common value isn't a
  // positive finite number.
  const scale = ([agreed = 1]: readonly number[]) => (isAgreed && agreed > 0 && agreed < Infinity ? agreed : 1);
  return {
    locked: true,
    transform: {
      scaleX: scale(scalesX),
      scaleY: scale(scalesY),
      dx: median(dx),
      dy: median(dy),
      rAtLock: median(values('r')),
      frameW: median(widths),
      frameH: median(heights),
    },
    reason: 'ok',
    scaleAdvisory: !isTrusted,
  };
}

function refuse(reason: Refusal): LockVerdict {
  return { locked: false, transform: null, reason, scaleAdvisory: false };
}

const areEqual = ([first, ...others]: readonly number[]) =>
  !Number.isNaN(first) && others.every((value) => value === first);

const spread = (values: readonly number[]) => Math.max(...values) - Math.min(...values);

/**
 * Picks the middle one of three values, so 10, 11, 10 gives 10. `toSorted` leaves the caller's
 * array in its order.
 */
const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

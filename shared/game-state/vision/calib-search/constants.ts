/** What the search is tuned to. Scales are frame pixels for each pixel of the template. */

/** One pixel of a template compared, or one pixel of a picture resampled, costs 1. */
export const WIDE_SCAN_PIXEL_BUDGET = 40_000_000;
/** The part of the budget that the first, coarse pass is planned for. */
export const COARSE_SHARE = 0.45;

export const SCALE_STEP = 0.05;
export const SCALE_SPREAD = 0.3;
export const COARSE_RUNGS: readonly number[] = Object.freeze([1, 0.85, 1.15]);
/** How many scales beside the coarse winner are tried on each side. */
export const FINE_RUNG_SPAN = 3;
/** Scales this near to the winner are no rivals of it: they differ by about a pixel. */
export const MARGIN_NEIGHBOURHOOD = 1;

/** The short side to which the coarse pass shrinks a template, in pixels. */
export const DECIMATE_TARGET_PX = 24;
export const MAX_DECIMATE = 8;

/** How far around its expected place a template is searched, in frame heights. */
export const SEARCH_SPREAD_H = 0.04;
/** The same when the streamer has shown the place by hand. */
export const HINT_SPREAD_H = 0.02;

/** Two finds in a row happen by chance. */
export const LOCK_SIGHTINGS = 3;
export const LOCK_JITTER_PX = 1;
/** A scale that wins by less is no evidence. */
export const SCALE_MARGIN_FLOOR = 0.05;

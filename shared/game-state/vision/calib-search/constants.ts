/** The settings of the search. A scale is the number of frame pixels for each pixel of the template. */

/** How many pixels a search may compare or resample. */
export const WIDE_SCAN_PIXEL_BUDGET = 40_000_000;
/** The part of the budget that the first, coarse pass is planned for. */
export const COARSE_SHARE = 0.45;

export const SCALE_STEP = 0.05;
export const SCALE_SPREAD = 0.3;
export const COARSE_RUNGS: readonly number[] = Object.freeze([1, 0.85, 1.15]);
/** How many scales below and above the winner of the coarse pass are tried. */
export const FINE_RUNG_SPAN = 3;
/** Scales up to this many steps from the winner don't count as its rivals, since they differ by about a pixel. */
export const MARGIN_NEIGHBOURHOOD = 1;

/** The short side to which the coarse pass shrinks a template, in pixels. */
export const DECIMATE_TARGET_PX = 24;
export const MAX_DECIMATE = 8;

/** How far around its expected place a template is searched, in frame heights. */
export const SEARCH_SPREAD_H = 0.04;
/** How far around a place that the streamer has marked by hand a template is searched, in frame heights. */
export const HINT_SPREAD_H = 0.02;

/** This many finds in a row must agree, since two of them can agree by chance. */
export const LOCK_SIGHTINGS = 3;
export const LOCK_JITTER_PX = 1;
/** A scale isn't trusted if its score is better than its rivals' by less than this. */
export const SCALE_MARGIN_FLOOR = 0.05;

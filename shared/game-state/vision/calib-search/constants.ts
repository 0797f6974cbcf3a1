/**
 * Settings for finding a small picture, such as a victory banner, in the picture of a game. The banner may be
 * stretched, and the search tries several sizes.
 */

/** The most work that a search may do, counted in pixels that it compares or copies. */
export const WIDE_SCAN_PIXEL_BUDGET = 40_000_000;
/** The share of a search's work that its first, rough pass may do. */
export const COARSE_SHARE = 0.45;

export const SCALE_STEP = 0.05;
export const SCALE_SPREAD = 0.3;
export const COARSE_RUNGS: readonly number[] = Object.freeze([1, 0.85, 1.15]);
/** How many larger and how many smaller sizes are tried around the best size of the first, rough pass. */
export const FINE_RUNG_SPAN = 3;
/** Sizes that differ by one step from the best size don't count as rivals, because they look almost the same. */
export const MARGIN_NEIGHBOURHOOD = 1;

/** The first, rough pass shrinks the small picture until its shorter side has about this many pixels. */
export const DECIMATE_TARGET_PX = 24;
export const MAX_DECIMATE = 8;

/** How far from the expected place the small picture is searched, as a fraction of the screen's height. */
export const SEARCH_SPREAD_H = 0.04;
/**
 * How far from a place that the streamer has marked the small picture is searched, as a fraction of the screen's
 * height.
 */
export const HINT_SPREAD_H = 0.02;

/**
 * The small picture must be found three times in a row at the same place, because two equal results can be a
 * coincidence.
 */
export const LOCK_SIGHTINGS = 3;
export const LOCK_JITTER_PX = 1;
/**
 * The score of the best size must be higher than all others by at least this much. Otherwise the size isn't certain.
 */
export const SCALE_MARGIN_FLOOR = 0.05;

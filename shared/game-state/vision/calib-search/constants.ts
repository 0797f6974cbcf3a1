/**
 * Settings for the search for a banner in a game's picture. A banner is a text that the game draws, such as "VICTORY".
 * It may be stretched, so the search tries several sizes.
 */

/** How many pixels a search may compare and copy in one picture of the game. */
export const WIDE_SCAN_PIXEL_BUDGET = 40_000_000;
/** The first, rough pass of the search should use up at most this share of the budget. */
export const COARSE_SHARE = 0.45;

export const SCALE_STEP = 0.05;
export const SCALE_SPREAD = 0.3;
export const COARSE_RUNGS: readonly number[] = Object.freeze([1, 0.85, 1.15]);
/** After the rough pass, the search tries this many larger and this many smaller sizes. */
export const FINE_RUNG_SPAN = 3;
/** Sizes that are at most this many steps apart look almost the same, so they don't count as different results. */
export const MARGIN_NEIGHBOURHOOD = 1;

/** In the rough pass, the banner is made so small that its shorter side has about this many pixels. */
export const DECIMATE_TARGET_PX = 24;
export const MAX_DECIMATE = 8;

/** How far around its expected place a banner is searched for, in screen heights. */
export const SEARCH_SPREAD_H = 0.04;
/** How far around a place that the streamer has marked, in screen heights. */
export const HINT_SPREAD_H = 0.02;

/** How many results in a row must agree. Two equal results can be a coincidence. */
export const LOCK_SIGHTINGS = 3;
export const LOCK_JITTER_PX = 1;
/** A banner's size counts as certain if it matches this much better than clearly different sizes. */
export const SCALE_MARGIN_FLOOR = 0.05;

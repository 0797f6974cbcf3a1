/**
 * Settings for finding a small picture, such as a victory banner, in the picture of a game. The banner may be
 * stretched, so the search tries several sizes.
 */

/**
 * How many pixels the app may compare and copy while it looks for a banner in one picture of a game. A banner is a text
 * that the game draws, such as "VICTORY".
 */
export const WIDE_SCAN_PIXEL_BUDGET = 40_000_000;
/** The search begins with a rough pass, which should use up at most this share of `WIDE_SCAN_PIXEL_BUDGET`. */
export const COARSE_SHARE = 0.45;

export const SCALE_STEP = 0.05;
export const SCALE_SPREAD = 0.3;
export const COARSE_RUNGS: readonly number[] = Object.freeze([1, 0.85, 1.15]);
/**
 * The search for a banner (a text that the game draws, such as "VICTORY") first finds out the banner's approximate
 * size. The search then tries this many larger and this many smaller sizes.
 */
export const FINE_RUNG_SPAN = 3;
/**
 * Two sizes of a banner that are at most this many steps apart look almost the same, so the search doesn't treat them
 * as different results.
 */
export const MARGIN_NEIGHBOURHOOD = 1;

/**
 * The search for a banner (such as "VICTORY") in a game's picture begins with a rough pass on smaller pictures. In this
 * pass, the banner's shorter side has about this many pixels.
 */
export const DECIMATE_TARGET_PX = 24;
export const MAX_DECIMATE = 8;

/**
 * The search looks for a banner up to this far from its expected place on the screen, as a fraction of the screen's
 * height.
 */
export const SEARCH_SPREAD_H = 0.04;
/**
 * If the streamer has marked the place of a banner, the search looks only this far around the marked place, in every
 * direction. The value is a fraction of the screen's height.
 */
export const HINT_SPREAD_H = 0.02;

/** How many times in a row a banner must be found at the same place. Two equal results can be a coincidence. */
export const LOCK_SIGHTINGS = 3;
export const LOCK_JITTER_PX = 1;
/**
 * How much better a banner must match in its best size than in clearly different sizes. Otherwise, its size counts as
 * uncertain.
 */
export const SCALE_MARGIN_FLOOR = 0.05;

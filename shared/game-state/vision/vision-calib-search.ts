/**
 * Finds where a template really sits on a streamer's screen, and how far it is squashed there, and keeps that place for
 * the everyday scan. Their OBS may have moved or stretched the game's picture, which nothing in a frame tells.
 */
export * from './calib-search/constants.ts';
export { searchRegion, hintToTransform, scanToTransform, applyTransform } from './calib-search/places.ts';
export { resampleNearest } from './calib-search/resample.ts';
export { wideScan, type WideScanOptions, type WideScanResult } from './calib-search/wide-scan.ts';
export { lockCriterion, manualAcceptFloor, type LockVerdict } from './calib-search/lock.ts';
export { scaleLadder } from './calib-search/ladder.ts';

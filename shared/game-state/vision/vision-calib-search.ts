/**
 * Finds out where a game really shows a banner, and how far the banner is stretched. The streamer may have moved or
 * resized the game's picture in OBS.
 */
export * from './calib-search/constants.ts';
export { searchRegion, hintToTransform, scanToTransform, applyTransform } from './calib-search/places.ts';
export { resampleNearest } from './calib-search/resample.ts';
export { wideScan, type WideScanOptions, type WideScanResult } from './calib-search/wide-scan.ts';
export { lockCriterion, manualAcceptFloor, type LockVerdict } from './calib-search/lock.ts';
export { scaleLadder } from './calib-search/ladder.ts';

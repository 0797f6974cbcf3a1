/**
 * Finds where on the screen a template really is, and how far it's squashed, for all later scans. The streamer's OBS
 * may have moved or stretched the game's picture, which a frame alone doesn't tell.
 */
export * from './calib-search/constants.ts';
export { searchRegion, hintToTransform, scanToTransform, applyTransform } from './calib-search/places.ts';
export { resampleNearest } from './calib-search/resample.ts';
export { wideScan, type WideScanOptions, type WideScanResult } from './calib-search/wide-scan.ts';
export { lockCriterion, manualAcceptFloor, type LockVerdict } from './calib-search/lock.ts';
export { scaleLadder } from './calib-search/ladder.ts';

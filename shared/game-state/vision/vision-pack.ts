/**
 * The service's description of how a game's screen looks at certain moments, and what to report then. It may only be
 * used after `validatePack` has accepted it.
 */
export { validatePack, type PackVerdict } from './pack/validate.ts';
export { FREEZE_MAX_DEPTH } from './pack/freeze.ts';
export { SCAN_RADIUS_MAX } from './pack/signals.ts';
export { effectiveEmitConfidence, inRolloutBucket, isExpired, STALE_CAP } from './pack/rollout.ts';
export { whenIds, whenProblem, whenSatisfied, WHEN_MAX_DEPTH, WHEN_MAX_TOKENS } from './pack/when.ts';
export * from './pack/words.ts';

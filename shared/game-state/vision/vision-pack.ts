/**
 * Detection packs: what the screen of a game looks like at the moments that count, and what is reported when it does.
 * They come from the service, and nothing reads one that `validatePack` hasn't passed.
 */
export { validatePack, type PackVerdict } from './pack/validate.ts';
export { FREEZE_MAX_DEPTH } from './pack/freeze.ts';
export { SCAN_RADIUS_MAX } from './pack/signals.ts';
export { effectiveEmitConfidence, inRolloutBucket, isExpired, STALE_CAP } from './pack/rollout.ts';
export { whenIds, whenProblem, whenSatisfied, WHEN_MAX_DEPTH, WHEN_MAX_TOKENS } from './pack/when.ts';
export * from './pack/words.ts';

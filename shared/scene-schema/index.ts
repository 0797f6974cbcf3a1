export * from './scene.ts';
export * from './validate.ts';
export * from './env-support.ts';
export * from './scene-marks.ts';

export * from './compile-scene.ts';
export * from './music-player.ts';
export * from './overlay-urls.ts';

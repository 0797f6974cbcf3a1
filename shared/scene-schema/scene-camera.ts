/**
 * Returns the only source of a scene that shows the streamer: the first camera, or the first studio input if the scene
 * has no camera.
 */
export function sceneCamera<Source extends { readonly type?: unknown }>(
  sources: readonly Source[],
): Source | undefined {
  return sources.find(({ type }) => type === 'camera') ?? sources.find(({ type }) => type === 'studio-input');
}

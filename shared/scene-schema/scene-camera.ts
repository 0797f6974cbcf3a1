/** The studio shows one camera of each scene: the first camera, or the first studio input if there is no camera. */
export function sceneCamera<Source extends { readonly type?: unknown }>(
  sources: readonly Source[],
): Source | undefined {
  return sources.find(({ type }) => type === 'camera') ?? sources.find(({ type }) => type === 'studio-input');
}

/** Of all cameras that a scene holds, the studio shows the first; a studio input only where there is no camera. */
export function sceneCamera<Source extends { readonly type?: unknown }>(
  sources: readonly Source[],
): Source | undefined {
  return sources.find(({ type }) => type === 'camera') ?? sources.find(({ type }) => type === 'studio-input');
}

/**
 * The source that shows the streamer: the first camera, or, without a camera, the first source with the picture that
 * the streamer's phone or PC sends to the service. All other cameras are ignored.
 */
export function sceneCamera<Source extends { readonly type?: unknown }>(
  sources: readonly Source[],
): Source | undefined {
  return sources.find(({ type }) => type === 'camera') ?? sources.find(({ type }) => type === 'studio-input');
}

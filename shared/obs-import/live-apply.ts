import type { ObsSceneOp } from './obs-scene-op.ts';

const REQUESTS_OF = {
  ensureScene: ['CreateScene', 'SetCurrentProgramScene'],
  createInput: ['CreateInput'],
  transform: ['SetSceneItemTransform'],
  order: ['SetSceneItemIndex'],
} as const satisfies Record<ObsSceneOp['op'], readonly string[]>;

/**
 * Returns the types of the requests that build a scene anew in a running OBS. A scene that is edited only in OBS
 * (`liveManaged`) is never built anew.
 */
export function liveApplyRequestTypes(
  ops: readonly ObsSceneOp[],
  options: { readonly liveManaged?: boolean } = {},
): readonly string[] {
  if (options.liveManaged) return [];
  return ['RemoveScene', ...ops.flatMap(({ op }) => REQUESTS_OF[op]), 'SetCurrentProgramScene'];
}

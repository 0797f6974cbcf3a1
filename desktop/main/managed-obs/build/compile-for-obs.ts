/** Turns the service's scenes into the steps that build them in the managed OBS, whichever road the steps take there. */
import type { SceneId } from '#protocol/bridge-records.ts';
import { forObs } from '#shared/obs-import/for-obs.ts';
import type { SceneOps } from '#shared/obs-import/to-collection.ts';
import { asText, isRecord, listOf } from '#shared/outside-data.ts';
import { isOwnInputName } from '#shared/overlay-names.ts';
import { compileScene } from '#shared/scene-compile/compile-scene.ts';
import { defaultLandscapeScene, defaultVerticalScene, portraitScenes } from '../launch/multicanvas-plan.ts';
import type { SceneLike } from '../launch/service-reads.ts';
import { sceneNameForId } from '../scene-name.ts';
import type { HangRecovery } from './hang-recovery.ts';
import { buildObsSceneOps } from './obs-scene-ops.ts';

/** Every managed scene shows the streamer's picture through this one input. */
export const STUDIO_CAMERA = 'studio-cam';

export interface SceneCompiler {
  /** Where the studio feed is played from; its last part is a credential. */
  readonly studioUrl: string;
  /** The service's public address, without a slash at its end. */
  readonly baseUrl: string;
  readonly hangs: Pick<HangRecovery, 'skipped' | 'degraded'>;
}

/** Hangs concern the launch of the landscape studio alone: all else shows a scene as the service has it. */
export const NO_HANGS: SceneCompiler['hangs'] = { skipped: () => new Set(), degraded: () => new Set() };

/** The steps that build a scene on a canvas, without the sources that hung OBS before. */
export function compileForObs(
  { id, scene }: SceneLike,
  canvas: { width: number; height: number } | undefined,
  { studioUrl, baseUrl, hangs }: SceneCompiler,
): SceneOps {
  const obsName = sceneNameForId(id);
  const compiled = compileScene(scene, baseUrl);
  const names = overlayInputNames(id, listOf(scene?.sources).filter(isRecord));
  const sources = listOf(compiled?.sources)
    .filter(isRecord)
    .map((source) => ({ ...source, inputName: names.get(source.id) }));
  const { ops } = buildObsSceneOps({ ...compiled, sources }, studioUrl, obsName, {
    cameraName: STUDIO_CAMERA,
    skipSourceIds: hangs.skipped(id),
    degradeSourceIds: hangs.degraded(id),
    canvas,
  });
  return { obsName, ops };
}

/**
 * How the inputs of a scene's overlays are named, by the ids of the sources. What the app has put into OBS under a name of
 * its own keeps that name: under another one it isn't found again, and is added a second time.
 */
export function overlayInputNames(
  sceneId: SceneId,
  sources: readonly { readonly id?: unknown; readonly obsName?: unknown }[],
): ReadonlyMap<unknown, string> {
  const names = new Map<unknown, string>();
  const taken = new Set<string>();
  for (const { id, obsName } of sources) {
    if (names.has(id)) continue;
    const name = isOwnInputName(obsName) && !taken.has(obsName) ? obsName : `s${sceneId}-${asText(id)}`;
    taken.add(name);
    names.set(id, forObs(name));
  }
  return names;
}

/** The scenes of each canvas. The main one always has a scene for its program. */
export function splitByCanvas(list: readonly SceneLike[], isVertical: boolean) {
  if (!isVertical) return { main: list, vertical: [] };
  const portrait = portraitScenes(list);
  const others = list.filter((row) => !portrait.includes(row));
  return {
    main: others.length > 0 ? others : [defaultLandscapeScene()],
    vertical: portrait.length > 0 ? portrait : [defaultVerticalScene()],
  };
}

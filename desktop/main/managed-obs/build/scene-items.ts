/** The items of a scene in the running OBS: where each stands, and what has to change for it to stand as wanted. */
import type { TransformOp } from '#shared/obs-import/obs-scene-op.ts';
import { finiteNumber, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import type { ObsData } from '../connection/obs-client.ts';

export interface SceneItem {
  readonly id: number;
  readonly inputName: string;
  readonly isEnabled: boolean;
  readonly transform: ObsData;
}

/** OBS's answer to `GetSceneItemList`, the bottom of the stack first. */
export function readSceneItems({ sceneItems }: ObsData): SceneItem[] {
  return listOf(sceneItems)
    .filter(isRecord)
    .map((item) => ({
      id: Number(item.sceneItemId),
      inputName: String(item.sourceName),
      isEnabled: item.sceneItemEnabled === true,
      transform: recordOf(item.sceneItemTransform),
    }));
}

const AS_IT_IS = {
  rotation: 0,
  scaleX: 1,
  scaleY: 1,
  alignment: 5, // top left
  cropLeft: 0,
  cropTop: 0,
  cropRight: 0,
  cropBottom: 0,
};

/** Fits the source into its box with its aspect kept. OBS refuses an empty box: the source then has its own size. */
export function wantedTransform({ x, y, w, h }: TransformOp): ObsData {
  const box = { boundsType: 'OBS_BOUNDS_SCALE_INNER', boundsAlignment: 5, boundsWidth: w, boundsHeight: h };
  const position = { ...AS_IT_IS, positionX: x, positionY: y };
  return w >= 1 && h >= 1 ? { ...position, ...box } : { ...position, boundsType: 'OBS_BOUNDS_NONE' };
}

/** With a box OBS works out the scale by itself. */
export function standsAsWanted(current: ObsData, wanted: ObsData): boolean {
  const hasBox = 'boundsWidth' in wanted;
  return Object.entries(wanted).every(([key, value]) => (hasBox && key.startsWith('scale')) || current[key] === value);
}

/** What OBS tells of a transform, less what it would refuse. */
export function copyOfTransform({ boundsWidth, boundsHeight, ...settable }: ObsData): ObsData {
  const hasBox = (finiteNumber(boundsWidth) ?? 0) >= 1 && (finiteNumber(boundsHeight) ?? 0) >= 1;
  return hasBox ? { ...settable, boundsWidth, boundsHeight } : settable;
}

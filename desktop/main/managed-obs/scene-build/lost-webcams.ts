/**
 * OBS forgets a webcam once its scenes show the phone, another webcam or no camera. If the webcam comes back, viewers
 * must not hear a microphone that the streamer has muted, nor see the room behind a filter.
 */
import { type ObsData, unlessRefused } from '../connection/obs-client.ts';
import type { Ask } from '../connection/requests.ts';
import { type Camera, cameraShownBy, isPhone, isStudioCamera } from './cameras.ts';
import type { SceneItem } from './scene-items.ts';
import { readInput } from './sound-and-filters.ts';

/** As OBS would save them. The one that a scene has lost last comes first. */
export type LostWebcams = readonly ObsData[];

const MOST = 20;

/** The webcam that `items` show now, and that they lose if their scene is to show `wanted`. Undefined if they lose none. */
export async function readLostWebcam(
  items: readonly SceneItem[],
  wanted: Camera,
  ask: Ask,
): Promise<ObsData | undefined> {
  const inputName = items.map((item) => item.inputName).find(isStudioCamera);
  if (inputName === undefined) return undefined;
  const input = await ask('GetInputSettings', { inputName }).catch(unlessRefused);
  const isLost = input && !isPhone(input.inputKind) && cameraShownBy(input.inputKind, input.inputSettings) !== wanted;
  return isLost ? readInput(inputName, ask) : undefined;
}

export function withLost(lost: LostWebcams = [], webcam: ObsData): LostWebcams {
  const deviceOf = ({ id, settings }: ObsData) => cameraShownBy(id, settings);
  return [webcam, ...lost.filter((other) => deviceOf(other) !== deviceOf(webcam))].slice(0, MOST);
}

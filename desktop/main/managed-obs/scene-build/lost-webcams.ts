/**
 * OBS forgets a webcam once its scenes show the phone, another webcam or no camera. If the webcam comes back, viewers
 * must not hear a microphone that the streamer has muted, nor see the room behind a filter.
 */
import type { ObsData } from '../connection/obs-client.ts';
import type { Ask } from '../connection/requests.ts';
import { cameraShownBy, isPhone, isStudioCamera } from './cameras.ts';
import type { SceneItem } from './scene-items.ts';
import { readInput } from './sound-and-filters.ts';

/** As OBS would save them. The one that a scene has lost last comes first. */
export type LostWebcams = readonly ObsData[];

const MOST = 20;

/** Undefined if none of the items shows a webcam. */
export async function readWebcam(items: readonly SceneItem[], ask: Ask): Promise<ObsData | undefined> {
  const inputName = items.map((item) => item.inputName).find(isStudioCamera);
  const input = inputName && (await readInput(inputName, ask));
  return input && !isPhone(input.id) ? input : undefined;
}

export function withLost(lost: LostWebcams = [], webcam: ObsData): LostWebcams {
  const deviceOf = ({ id, settings }: ObsData) => cameraShownBy(id, settings);
  return [webcam, ...lost.filter((other) => deviceOf(other) !== deviceOf(webcam))].slice(0, MOST);
}

/**
 * OBS forgets a webcam once its scenes show the phone or no camera. If the webcam comes back, viewers must not hear a
 * microphone that the streamer has muted, nor see the room behind a filter.
 */
import type { ObsData } from '../connection/obs-client.ts';
import type { Ask } from '../connection/requests.ts';
import { isPhone, isStudioCamera } from './cameras.ts';
import type { SceneItem } from './scene-items.ts';
import { readInput } from './sound-and-filters.ts';

/** Undefined if none of the items shows a webcam. */
export async function readWebcam(items: readonly SceneItem[], ask: Ask): Promise<ObsData | undefined> {
  const inputName = items.map((item) => item.inputName).find(isStudioCamera);
  const input = inputName && (await readInput(inputName, ask));
  return input && !isPhone(input.id) ? input : undefined;
}

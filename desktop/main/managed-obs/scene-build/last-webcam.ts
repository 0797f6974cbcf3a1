/**
 * OBS forgets a webcam once its scenes show the phone or no camera. If the webcam comes back, viewers must not hear a
 * microphone that the streamer has muted, nor see the room behind a filter.
 */
import { isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { type ObsData, unlessRefused } from '../connection/obs-client.ts';
import type { Ask } from '../connection/requests.ts';
import { isPhone, isStudioCamera } from './cameras.ts';
import type { SceneItem } from './scene-items.ts';
import { type Request, soundAndFilters } from './sound-and-filters.ts';

export interface LastWebcam {
  readonly settings: ObsData;
  /** The requests that repeat its mute, volume and filters. */
  readonly sound: readonly Request[];
}

/** Undefined if none of the items shows a webcam. */
export async function readWebcam(items: readonly SceneItem[], ask: Ask): Promise<LastWebcam | undefined> {
  const inputName = items.map((item) => item.inputName).find(isStudioCamera);
  const input = inputName && (await ask('GetInputSettings', { inputName }).catch(unlessRefused));
  if (!input || isPhone(input.inputKind)) return undefined;
  return { settings: recordOf(input.inputSettings), sound: await soundAndFilters(inputName, inputName, ask) };
}

export const soundOfWebcam = ({ sound }: LastWebcam, inputName: string): readonly Request[] =>
  sound.map(([type, data]) => [type, { ...data, ['sourceName' in data ? 'sourceName' : 'inputName']: inputName }]);

export function readStoredWebcam(stored: unknown): LastWebcam | undefined {
  if (!isRecord(stored)) return undefined;
  const sound = listOf(stored.sound).flatMap((request): Request[] => {
    const [type, data] = listOf(request);
    return typeof type === 'string' && isRecord(data) ? [[type, data]] : [];
  });
  return { settings: recordOf(stored.settings), sound };
}

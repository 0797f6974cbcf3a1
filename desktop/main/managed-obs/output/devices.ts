/** The cameras that OBS can open, and its inputs that can have sound. The streamer chooses from them in pages. */
import { createTurns } from '#shared/in-turn.ts';
import { asText, filledText, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';
import { isInternalProbe, STUDIO_SCENE_NAME } from '../scene-name.ts';

type Obs = Pick<ObsClient, 'request'> | undefined;

export interface CaptureDevice {
  /** OBS's own id for the camera. A browser has other ids for the same cameras. */
  readonly id: string;
  readonly label: string;
}

export interface AudioInputEntry {
  readonly name: string;
  readonly kind: string;
}

/** OBS may add a version number to the name of a kind. */
const AUDIO_INPUT_KIND_HINTS = [
  'wasapi_input_capture',
  'wasapi_output_capture',
  'wasapi_process_output_capture',
  'coreaudio_input_capture',
  'coreaudio_output_capture',
  'pulse_input_capture',
  'pulse_output_capture',
  'audio_line',
  'ffmpeg_source',
  'browser_source',
];
const DEVICE_PROBE = '__zorv_devicelist_probe__';

/** Each listing of the cameras adds and removes the same camera input, so two listings must not overlap. */
const inProbeTurn = createTurns();

/** OBS lists cameras only for a camera input, so the app adds such an input for a moment. Never throws. */
export const listVideoCaptureDevices = async (obs: Obs): Promise<CaptureDevice[]> =>
  obs ? inProbeTurn(obs, () => probeDevices(obs)) : [];

async function probeDevices(obs: NonNullable<Obs>): Promise<CaptureDevice[]> {
  const [inputKind, propertyName] =
    process.platform === 'darwin' ? ['av_capture_input', 'device'] : ['dshow_input', 'video_device_id'];
  const probe = { inputName: DEVICE_PROBE };
  const removeProbe = () => call(obs, 'RemoveInput', probe).catch(() => undefined);
  const sceneName = await sceneForProbe(obs);
  await removeProbe(); // An earlier run of the app may have crashed and left its camera input in OBS.
  try {
    await call(obs, 'CreateInput', { ...probe, sceneName, inputKind, inputSettings: {} }).catch(() => undefined);
    const answer = await call(obs, 'GetInputPropertiesListPropertyItems', { ...probe, propertyName });
    return listOf(answer.propertyItems).flatMap((item) => {
      const { itemName, itemValue, itemEnabled } = recordOf(item);
      const id = asText(itemValue ?? '');
      return id === '' || itemEnabled === false ? [] : { id, label: asText(itemName ?? '') || id };
    });
  } catch {
    return [];
  } finally {
    await removeProbe();
  }
}

async function sceneForProbe(obs: NonNullable<Obs>): Promise<string> {
  const { scenes } = await call(obs, 'GetSceneList').catch(() => ({ scenes: [] }));
  const all = listOf(scenes).flatMap((scene) => filledText(recordOf(scene).sceneName) ?? []);
  const names = all.filter((name) => !isInternalProbe(name));
  return names.includes(STUDIO_SCENE_NAME) ? STUDIO_SCENE_NAME : (names[0] ?? STUDIO_SCENE_NAME);
}

/** Empty if OBS doesn't answer. */
export async function listAudioInputs(obs: Obs): Promise<AudioInputEntry[]> {
  if (!obs) return [];
  return call(obs, 'GetInputList').then(shapeAudioInputs, () => []);
}

/** `answer` is OBS's answer to `GetInputList`, or only the list in it. */
export function shapeAudioInputs(answer: unknown): AudioInputEntry[] {
  const inputs = new Map<string, AudioInputEntry>();
  for (const input of listOf(isRecord(answer) ? answer.inputs : answer).map(recordOf)) {
    const name = asText(input.inputName ?? input.name ?? '').trim();
    const kind = asText(input.inputKind ?? input.kind ?? '');
    if (name !== '' && isAudioInputKind(kind) && !inputs.has(name)) inputs.set(name, { name, kind });
  }
  return [...inputs.values()];
}

function isAudioInputKind(kind: string): boolean {
  return AUDIO_INPUT_KIND_HINTS.some((hint) => kind.toLowerCase().includes(hint));
}

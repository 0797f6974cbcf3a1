/**
 * Decides which input of OBS shows the camera of each scene. Scenes with the same camera share its input, because two
 * inputs can't open the same camera.
 */
import { isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { clampDeviceId } from '#shared/scene-schema/env-support.ts';
import { sceneCamera } from '#shared/scene-schema/scene-camera.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { unlessRefused } from '../connection/obs-client.ts';
import type { Ask } from '../connection/requests.ts';
import { sceneNameForId } from '../scene-name.ts';
import type { SceneLike } from '../service-reads.ts';
import { isInOtherScenes } from './replace-input.ts';
import { readSceneItems, type SceneItem } from './scene-items.ts';

/** The usual name. Only if the scenes have different cameras, the others are called `studio-cam-2` and so on. */
export const STUDIO_CAMERA = 'studio-cam';

export const isStudioCamera = (inputName: unknown): inputName is string =>
  typeof inputName === 'string' && /^studio-cam(-\d+)?$/.test(inputName);

const PHONE = '';

/** The id of a webcam, or `PHONE`. Undefined for a webcam that the streamer has yet to choose. */
export type Camera = string | undefined;

/** By the names of the inputs that show them. */
export type Cameras = ReadonlyMap<string, Camera>;

/** Webcams have other kinds of inputs. */
export const isPhone = (inputKind: unknown): boolean => inputKind === 'ffmpeg_source';

export function cameraShownBy(inputKind: unknown, inputSettings: unknown): Camera {
  const { video_device_id: onWindows, device } = recordOf(inputSettings);
  return isPhone(inputKind) ? PHONE : (clampDeviceId(onWindows) ?? clampDeviceId(device));
}

/** Undefined if the scene has no camera. */
export function cameraOf({ scene }: SceneLike): Camera {
  const camera = sceneCamera(listOf(scene?.sources).filter(isRecord));
  return camera && (clampDeviceId(camera.deviceId) ?? PHONE);
}

export interface FoundCameras {
  readonly cameras: Cameras;
  /** The input that has shown the scene's camera until now. */
  readonly own: string | undefined;
  /** Whether another scene needs this input as it is. */
  readonly isNeeded: (inputName: string) => boolean | Promise<boolean>;
}

/**
 * A camera stays with the input that shows it. A camera that OBS doesn't show yet gets the input that the scene has, if
 * no other scene needs it, or else a new one. So an edit of one scene never changes the camera of another.
 */
export async function chooseCameraInput(wanted: Camera, { cameras, own, isNeeded }: FoundCameras): Promise<string> {
  const names = [...cameras.keys()].toSorted();
  const showing = names.find((name) => cameras.get(name) === wanted);
  if (showing !== undefined) return showing;
  if (own !== undefined && !(await isNeeded(own))) return own;
  const newNames = [STUDIO_CAMERA, ...names.map((_name, index) => `${STUDIO_CAMERA}-${index + 2}`)];
  return newNames.find((name) => !cameras.has(name)) ?? STUDIO_CAMERA;
}

/** The usual name, unless `withCameraInput` has noted another one. */
export const cameraInputName = (camera: { readonly obsName?: unknown } | undefined): string =>
  isStudioCamera(camera?.obsName) ? camera.obsName : STUDIO_CAMERA;

export function withCameraInput(row: SceneLike, inputName: string): SceneLike {
  const sources = listOf(row.scene?.sources);
  const camera = sceneCamera(sources.filter(isRecord));
  const named = sources.map((source) => (source === camera ? { ...camera, obsName: inputName } : source));
  return camera ? { ...row, scene: { ...row.scene, sources: named as Scene['sources'] } } : row;
}

/** None if OBS doesn't have the scene. */
export const itemsInObs = async ({ id }: SceneLike, ask: Ask): Promise<readonly SceneItem[]> =>
  (await ask('GetSceneItemList', { sceneName: sceneNameForId(id) }).then(readSceneItems, unlessRefused)) ?? [];

/**
 * Chooses the input for a scene that the app is about to build in the running OBS, which has `items` there now. `untold`
 * has the scenes that OBS's remote control doesn't list, because they belong to the vertical picture.
 */
export async function withCameraInObs(
  row: SceneLike,
  items: readonly SceneItem[],
  ask: Ask,
  untold: readonly SceneLike[] = [],
): Promise<SceneLike> {
  const wanted = cameraOf(row);
  if (wanted === undefined) return row;
  const cameras = new Map<string, Camera>();
  for (const { inputName } of listOf((await ask('GetInputList')).inputs).map(recordOf)) {
    const input = isStudioCamera(inputName) && (await ask('GetInputSettings', { inputName }).catch(unlessRefused));
    if (input) cameras.set(inputName, cameraShownBy(input.inputKind, input.inputSettings));
  }
  const own = items.find(({ inputName }) => isStudioCamera(inputName))?.inputName;
  const isNeeded = async (inputName: string) =>
    untold.some((other) => cameraOf(other) === cameras.get(inputName)) ||
    isInOtherScenes(inputName, sceneNameForId(row.id), ask);
  return withCameraInput(row, await chooseCameraInput(wanted, { cameras, own, isNeeded }));
}

/** Finds for the camera of each scene the input that OBS has saved for it, with its volume, mute and filters. */
import type { ObsCollection } from '#shared/obs-import/to-collection.ts';
import { listOf, recordOf } from '#shared/outside-data.ts';
import { isSameCamera, isSameKind } from '../scene-build/build-scene.ts';
import {
  cameraOf,
  cameraShownBy,
  chooseCameraInput,
  isPhone,
  isStudioCamera,
  withCameraInput,
} from '../scene-build/cameras.ts';
import type { splitByCanvas } from '../scene-build/compile-for-obs.ts';
import { sceneNameForId } from '../scene-name.ts';
import type { SceneLike } from '../service-reads.ts';
import type { LastCollection } from './last-collection.ts';
import { isOwnScene, itemsOf, namesIn, type Saved, type SourcesOfObs } from './sources-of-obs.ts';

type Canvases = ReturnType<typeof splitByCanvas>;
type Last = SourcesOfObs['last'];

export async function withSavedCameras({ main, vertical }: Canvases, last: Last): Promise<Canvases> {
  const wanted = new Set([...main, ...vertical].map(cameraOf));
  const inOwnScenes = new Set([...last.values()].filter(isOwnScene).flatMap(({ name }) => namesIn(String(name), last)));
  const inputs = [...last.values()].filter(({ name }) => isStudioCamera(name));
  const cameras = new Map(inputs.map(({ name, id, settings }) => [String(name), cameraShownBy(id, settings)]));
  const isNeeded = (inputName: string) => wanted.has(cameras.get(inputName)) || inOwnScenes.has(inputName);
  const choose = async (rows: readonly SceneLike[]) => {
    const named: SceneLike[] = [];
    for (const row of rows) {
      const camera = cameraOf(row);
      const own = namesIn(sceneNameForId(row.id), last).find(isStudioCamera);
      const inputName = camera === undefined ? '' : await chooseCameraInput(camera, { cameras, own, isNeeded });
      if (camera !== undefined) cameras.set(inputName, camera);
      named.push(withCameraInput(row, inputName));
    }
    return named;
  };
  return { main: await choose(main), vertical: await choose(vertical) };
}

/**
 * A webcam that comes back has the mute and the filters that it had. A new one begins with those of the webcam that its
 * scene had before, or else of any other webcam. Undefined for all other sources.
 */
export function cameraBefore(
  { name, id, settings }: Pick<ObsCollection['sources'][number], 'name' | 'id' | 'settings'>,
  { sources }: ObsCollection,
  { sources: last, lostWebcams = [] }: Pick<LastCollection, 'sources' | 'lostWebcams'>,
): Saved | undefined {
  if (!isStudioCamera(name) || isPhone(id)) return undefined;
  const scenes = sources.filter((scene) => itemsOf(scene).some((item) => item.name === name));
  const inScenes = scenes.flatMap((scene) => namesIn(scene.name, last)).map((inputName) => last.get(inputName));
  const isWebcam = (source: Saved | undefined) => isStudioCamera(source?.name) && isSameKind(source?.id, id);
  const back = lostWebcams.find((webcam) => isSameCamera(recordOf(webcam.settings), settings));
  const before = back ?? inScenes.find(isWebcam) ?? [...last.values()].find(isWebcam) ?? lostWebcams[0];
  if (!before) return undefined;
  const { settings: _settings, versioned_id: _kind, ...others } = withoutId(before);
  return { ...others, filters: listOf(before.filters).map(withoutId) };
}

/** The webcams that OBS has saved, but that none of the service's scenes shows any more. */
export function findLostWebcams(serviceScenes: readonly SceneLike[], last: Last): readonly Saved[] {
  const wanted = new Set(serviceScenes.map(cameraOf));
  const isLost = ({ id, settings }: Saved) => !isPhone(id) && !wanted.has(cameraShownBy(id, settings));
  return [...last.values()].filter((source) => isStudioCamera(source.name) && isLost(source));
}

/** OBS gives an id to each source and filter, which a copy must not have. */
function withoutId(source: unknown): Saved {
  const { uuid: _id, ...others } = recordOf(source);
  return others;
}

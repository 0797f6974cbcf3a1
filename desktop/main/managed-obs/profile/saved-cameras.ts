/** Finds for the camera of each scene the input that OBS has saved for it, with its volume, mute and filters. */
import type { ObsCollection } from '#shared/obs-import/to-collection.ts';
import { cameraOf, cameraShownBy, chooseCameraInput, isStudioCamera, withCameraInput } from '../scene-build/cameras.ts';
import type { splitByCanvas } from '../scene-build/compile-for-obs.ts';
import { sceneNameForId } from '../scene-name.ts';
import type { SceneLike } from '../service-reads.ts';
import { isOwnScene, itemsOf, namesIn, type SourcesOfObs } from './sources-of-obs.ts';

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

/** The camera whose place the camera `name` takes in a new scene file. Undefined for all other inputs. */
export function formerCamera(name: string, { sources }: ObsCollection, last: Last): string | undefined {
  if (!isStudioCamera(name)) return undefined;
  const scenes = sources.filter((scene) => itemsOf(scene).some((item) => item.name === name));
  return scenes.flatMap((scene) => namesIn(scene.name, last)).find(isStudioCamera);
}

/**
 * The streamer's other scene collections may have copies of the service's scenes. A source that the streamer mutes is
 * muted in their files, too: viewers would hear the microphone as soon as OBS opens such a collection.
 */
import { join } from 'node:path';
import { errorText } from '#shared/error-text.ts';
import { slug } from '#shared/obs-import/slug.ts';
import { listOf, recordOf } from '#shared/outside-data.ts';
import { readText } from '../../app/obs-files.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';
import { cameraShownBy, isStudioCamera } from '../scene-build/cameras.ts';
import { isManagedSceneName } from '../scene-name.ts';
import { parseCollection, saveCollection } from './active-collection.ts';
import { savedCollections, scenesDir } from './files.ts';
import { itemsOf, type Saved } from './sources-of-obs.ts';

/** OBS keeps this mark with the source. A copy that the streamer has muted themselves lacks it, and stays muted. */
const MARK = 'mutedWithOriginal';

export function muteCopies(obs: Pick<ObsClient, 'request' | 'onEvent' | 'collection'>, baseDir: string): void {
  const turnCopies = async (inputName: string, muted: boolean) => {
    const isCopy = isStudioCamera(inputName) ? await sameCamera(obs, inputName) : sameSource(inputName);
    for (const file of savedCollections(baseDir)) {
      const path = join(scenesDir(baseDir), file);
      const collection = recordOf(parseCollection(readText(path) ?? ''));
      const turned = collection.name === obs.collection().name ? collection : withCopies(collection, isCopy, muted);
      if (turned !== collection) saveCollection({ path, collection: turned });
    }
  };
  obs.onEvent(({ eventType, eventData: { inputName, inputMuted } }) => {
    // While OBS opens a collection, it reports what is muted there.
    if (eventType !== 'InputMuteStateChanged' || obs.collection().name === undefined) return;
    turnCopies(String(inputName), inputMuted === true).catch((error: unknown) =>
      console.warn(`[studio] a muted source may be heard in another scene collection: ${errorText(error)}`),
    );
  });
}

type IsCopy = (source: Saved) => boolean;

/** The camera may belong to an input with another number there. */
async function sameCamera(obs: Pick<ObsClient, 'request'>, inputName: string): Promise<IsCopy> {
  const { inputKind, inputSettings } = await call(obs, 'GetInputSettings', { inputName });
  const camera = cameraShownBy(inputKind, inputSettings);
  return ({ name, id, settings }) => isStudioCamera(name) && cameraShownBy(id, settings) === camera;
}

/** What the streamer has called `Mic` in one collection may be called `s1-mic` in another. */
function sameSource(inputName: string): IsCopy {
  const isMadeFrom = (name: string, own: string) => name.replace(/^s\d+-/, '') === slug(own, new Set()) && name !== own;
  return ({ name }) => name === inputName || isMadeFrom(String(name), inputName) || isMadeFrom(inputName, String(name));
}

/** Returns the collection itself if nothing changes. */
function withCopies(collection: Saved, isCopy: IsCopy, muted: boolean): Saved {
  const sources = listOf(collection.sources).map(recordOf);
  const scenes = sources.filter(({ name }) => isManagedSceneName(name));
  const names = new Set(scenes.flatMap(itemsOf).map(({ name }) => name));
  const turned = sources.map((source) => {
    const others = recordOf(source.private_settings);
    const isTurned = muted ? source.muted !== true : others[MARK] === true;
    if (!isTurned || !names.has(source.name) || !isCopy(source)) return source;
    return { ...source, muted, private_settings: { ...others, [MARK]: muted } };
  });
  return turned.some((source, index) => source !== sources[index]) ? { ...collection, sources: turned } : collection;
}

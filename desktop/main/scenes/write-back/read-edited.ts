/**
 * Reads a scene that the streamer has edited in the studio. If OBS doesn't send the scene, the app takes it from OBS's
 * file, provided that OBS has saved the file since the edit.
 */
import { errorText } from '#shared/error-text.ts';
import { type ObsControls, type ObsScene, readSavedScene } from '../../managed-obs/index.ts';

export interface ReadScene {
  readonly current: ObsScene;
  readonly path: 'live' | 'disk';
}

export interface SceneReaderWorld {
  readonly obs: Pick<ObsControls, 'ask' | 'readScene' | 'requestScenes'>;
  readonly obsBaseDir: () => Promise<string>;
}

/** `editedAt` is in milliseconds since 1970. Fails if OBS neither sends the scene nor has saved it since the edit. */
export async function readEdited(
  { obs, obsBaseDir }: SceneReaderWorld,
  sceneName: string,
  editedAt: number,
): Promise<ReadScene> {
  try {
    return { current: await obs.readScene(sceneName), path: 'live' };
  } catch (error) {
    console.warn(`[studio] reverse-sync: live read failed, falling back to disk: ${errorText(error)}`);
  }
  // OBS's file may still contain a scene that the streamer has removed.
  const { scenes } = await obs.requestScenes();
  const { baseWidth, baseHeight } = await obs.ask('GetVideoSettings');
  const canvas = { w: Number(baseWidth), h: Number(baseHeight) };
  const isThere = scenes.some(({ name }) => name === sceneName);
  const current = isThere && readSavedScene(await obsBaseDir(), { sceneName, canvas, editedAt });
  if (!current) throw new Error('OBS has not saved it since the edit');
  return { current, path: 'disk' };
}

/** Reads a scene that was edited in OBS: from OBS itself, or else from what it has saved since the edit. */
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

/** `editedAt` is when it was last edited, in ms since the epoch. Fails when neither tells. */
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
  // A scene that was removed is still in the file.
  const { scenes } = await obs.requestScenes();
  const { baseWidth, baseHeight } = await obs.ask('GetVideoSettings');
  const canvas = { w: Number(baseWidth), h: Number(baseHeight) };
  const isThere = scenes.some(({ name }) => name === sceneName);
  const current = isThere && readSavedScene(await obsBaseDir(), { sceneName, canvas, editedAt });
  if (!current) throw new Error('OBS has not saved it since the edit');
  return { current, path: 'disk' };
}

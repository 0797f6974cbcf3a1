/**
 * Turns a stored scene into sources that OBS can show. Each text, image and overlay becomes a browser source, which
 * shows a page of the service.
 */
import { filledText, isRecord } from '../outside-data.ts';
import { isSourceLockedIn } from '../scene-schema/env-support.ts';
import type { SceneEnv, UncheckedScene, UncheckedSource } from '../scene-schema/scene.ts';
import { MUSIC_AUDIO_INPUT_NAME } from './music-player.ts';
import { imageOverlayUrl, musicPlayerUrl, renderOverlayUrl, textOverlayUrl } from './overlay-urls.ts';

/** `inputName` is set if the source must have a certain name in OBS. */
export type CompiledSource = UncheckedSource & { readonly inputName?: unknown };

type MaybeScene = UncheckedScene | null | undefined;

/** For the studio on the streamer's PC. `base` is the address of the service. */
export function compileScene(scene: MaybeScene, base: string): MaybeScene {
  return replaceSources(scene, (source) => compileSource(source, base));
}

export function compileSceneForEnv(scene: MaybeScene, env: SceneEnv, base: string): MaybeScene {
  return replaceSources(scene, (source) =>
    isSourceLockedIn(source, env) ? undefined : compileSource(source, base, env),
  );
}

/** Without a `canvasId`, the result has the sources of all canvases. */
export function compileSceneForCanvas(scene: MaybeScene, canvasId: string | undefined, base: string): MaybeScene {
  return replaceSources(scene, (source) =>
    canvasId && source.canvasId != null && source.canvasId !== canvasId ? undefined : compileSource(source, base),
  );
}

/** If `replace` returns undefined, the source is left out. */
function replaceSources(
  scene: MaybeScene,
  replace: (source: UncheckedSource) => CompiledSource | undefined,
): MaybeScene {
  if (!Array.isArray(scene?.sources)) return scene;
  const sources = scene.sources.filter(isRecord).map(replace);
  return { ...scene, sources: sources.filter((source) => source !== undefined) };
}

function compileSource(source: UncheckedSource, base: string, env?: SceneEnv): CompiledSource | undefined {
  const { w, h } = source;
  switch (source.type) {
    case 'text': {
      const { text, style, ...rest } = source;
      return { ...rest, type: 'browser', url: textOverlayUrl({ text, style }, w, h, base) };
    }
    case 'image': {
      // The image source of OBS can only show files of this PC.
      const { url, assetId: _assetId, ...rest } = source;
      return filledText(url) ? { ...rest, type: 'browser', url: imageOverlayUrl({ url }, w, h, base) } : source;
    }
    case 'alert':
    case 'widget':
    case 'tts': {
      const { overlayToken, widgetId: _widgetId, ...rest } = source;
      return filledText(overlayToken)
        ? { ...rest, type: 'browser', url: renderOverlayUrl(overlayToken, base) }
        : source;
    }
    case 'music-player': {
      // On the streamer's PC, the app itself plays the music. A second player would take songs from the same queue.
      if (env !== 'cloud') return undefined;
      const { overlayToken, ...rest } = source;
      const url = musicPlayerUrl(overlayToken, base);
      return { ...rest, type: 'browser', url, rerouteAudio: true, inputName: MUSIC_AUDIO_INPUT_NAME };
    }
    default:
      return source;
  }
}

/**
 * Turns a scene that the service has stored into sources that OBS can show. Each text, image and overlay becomes a
 * browser source, which shows a page of the service.
 */
import { filledText, isRecord } from '../outside-data.ts';
import { isSourceLockedIn } from '../scene-schema/env-support.ts';
import type { SceneEnv, UncheckedScene, UncheckedSource } from '../scene-schema/scene.ts';
import { MUSIC_AUDIO_INPUT_NAME } from './music-player.ts';
import { imageOverlayUrl, musicPlayerUrl, renderOverlayUrl, textOverlayUrl } from './overlay-urls.ts';

/** A source after its translation for OBS. `inputName` is set if the source must have a certain name in OBS. */
export type CompiledSource = UncheckedSource & { readonly inputName?: unknown };

type MaybeScene = UncheckedScene | null | undefined;

/**
 * Returns a copy of the scene whose sources the studio on the streamer's PC can show. `base` is the address of the
 * service, whose pages draw the texts, images and overlays.
 */
export function compileScene(scene: MaybeScene, base: string): MaybeScene {
  return replaceSources(scene, (source) => compileSource(source, base));
}

export function compileSceneForEnv(scene: MaybeScene, env: SceneEnv, base: string): MaybeScene {
  return replaceSources(scene, (source) =>
    isSourceLockedIn(source, env) ? undefined : compileSource(source, base, env),
  );
}

/**
 * Turns a stored scene into sources for one of its canvases, for example for the portrait picture. Without a
 * `canvasId`, the result has the sources of all canvases.
 */
export function compileSceneForCanvas(scene: MaybeScene, canvasId: string | undefined, base: string): MaybeScene {
  return replaceSources(scene, (source) =>
    canvasId && source.canvasId != null && source.canvasId !== canvasId ? undefined : compileSource(source, base),
  );
}

/**
 * Returns a copy of the scene in which `replace` has replaced each source. If `replace` returns undefined, the source
 * is left out.
 */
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
      // An image becomes a web page, because the image source of OBS can only show files of this PC.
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

/** Lets pages put the service's overlays into the scenes of the studio's OBS, whether that OBS runs or not. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { NewOverlay } from '#protocol/bridge-records.ts';
import type { Untrusted } from '#protocol/bridge-rows.ts';
import type { Result } from '#protocol/result.ts';
import { createInTurn } from '#shared/in-turn.ts';
import { filledText, isWritten } from '#shared/outside-data.ts';
import { renderOverlayUrl } from '#shared/scene-compile/overlay-urls.ts';
import { answering, refusal } from '../../bridge/answers.ts';
import { type ObsControls, managedScenesState, reimportLocalObsScenes } from '../../managed-obs/index.ts';
import { countCollections } from '../../streamer-obs/index.ts';
import { injectOverlay, listScenes } from './closed-profile.ts';
import type { NewOverlayPage } from './overlay-source.ts';
import { addOverlayToScene } from './running-studio.ts';

export interface OverlaysWorld {
  /** Without a slash at the end. */
  readonly baseUrl: string;
  readonly runningObs: () => ObsControls | undefined;
  /** Also true while the studio is starting. */
  readonly isStudioUp: () => boolean;
  readonly obsBaseDir: () => Promise<string>;
}

export function overlayHandlers({ baseUrl, runningObs, isStudioUp, obsBaseDir }: OverlaysWorld) {
  // One overlay at a time: two quick presses would both find the scene without the overlay, and add it twice.
  const inTurn = createInTurn();

  /** A running OBS would overwrite the changes of its files when it ends. */
  const whileClosed = async <Details>(act: (baseDir: string) => Result<Details>): Promise<Result<Details>> => {
    const baseDir = await obsBaseDir();
    return isStudioUp() ? refusal('studio_running') : act(baseDir);
  };
  /** Only the streamer's own scenes: the app writes all other scenes anew at each start of the studio. */
  const inOwnScenes = <Details>(act: (baseDir: string) => Result<Details>) =>
    whileClosed((baseDir) => (managedScenesState(baseDir).seeded ? act(baseDir) : refusal('not_local_mode')));

  return {
    'obs.overlay.scenes': answering(async () => {
      const obs = runningObs();
      if (!obs) return inOwnScenes(listScenes);
      const { scenes } = await obs.listScenes();
      const { baseWidth, baseHeight } = await obs.videoSettings();
      const canvas = { width: baseWidth, height: baseHeight };
      return { ok: true, via: 'live', scenes: scenes.map(({ name }) => ({ name })), canvas };
    }),
    'obs.overlay.add': answering(async (given) => {
      const page = readPage(given, baseUrl);
      if (!page) return refusal('bad_args');
      const obs = runningObs();
      return obs ? inTurn(() => addOverlayToScene(obs, page)) : inOwnScenes((baseDir) => injectOverlay(baseDir, page));
    }),
    'obs.managedScenes.status': answering(async () => ({
      ok: true,
      ...managedScenesState(await obsBaseDir()),
      localCollections: countCollections(),
      studioRunning: isStudioUp(),
    })),
    'obs.managedScenes.reimport': answering(() =>
      whileClosed((baseDir) => {
        const { copied, activeName } = reimportLocalObsScenes(baseDir);
        return { ok: true, copied, activeName };
      }),
    ),
  } satisfies Partial<BridgeHandlers>;
}

function readPage(given: Untrusted<NewOverlay>, baseUrl: string): NewOverlayPage | undefined {
  const { kind, overlayToken, widgetId, width, height } = given;
  const sceneName = filledText(given.sceneName);
  if (sceneName === undefined || !isWritten(overlayToken)) return undefined;
  return {
    overlay: { kind: kind === 'widget' || kind === 'tts' ? kind : 'alert', widgetId, widgetType: given.widgetType },
    sceneName,
    url: renderOverlayUrl(overlayToken.trim(), baseUrl),
    size: { width, height },
  };
}

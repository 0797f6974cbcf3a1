/** Lets pages switch to another scene in OBS, rebuild a scene, and show or hide overlays. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import { answering } from '../bridge/answers.ts';
import { type ActivateScene, forAtMostASecond } from './active-scene.ts';
import { visibility } from './changes.ts';
import type { FollowedScenes } from './followed-scenes.ts';
import type { MissedPresses } from './missed-presses.ts';
import type { ServiceScenes } from './service-scenes.ts';

export interface PageHandlersWorld {
  readonly running: () => FollowedScenes | undefined;
  readonly ofAccount: () => ScenesOfAccount;
}

/** One account's scenes, as this PC knows them. They are kept while another account is signed in. */
export interface ScenesOfAccount {
  readonly service: ServiceScenes;
  readonly activateScene: ActivateScene;
  readonly missed: MissedPresses;
}

export function pageHandlers({ running, ofAccount }: PageHandlersWorld) {
  const show = (sceneId: number) => async () => (await running()?.show(sceneId)) ?? false;
  /** Also reads the scene if no studio runs, because the next one takes over what was read last. */
  const build = async (sceneId: number): Promise<boolean> => {
    const row = await ofAccount().service.read(sceneId);
    const studio = running();
    if (studio && !row) throw new Error(`no scene body for ${sceneId}`);
    if (row) await studio?.build(row);
    return studio !== undefined;
  };

  return {
    'studio.setScene': answering(async ({ id }) => {
      const sceneId = requireSceneId(id);
      return { ok: true as const, applied: await ofAccount().activateScene(sceneId, show(sceneId)) };
    }),
    'studio.applyScene': answering(async ({ id, activate }) => {
      const sceneId = requireSceneId(id);
      const building = build(sceneId);
      const isNew = running()?.has(sceneId) === false;
      // If its rebuild takes longer than a second, OBS shows the old version of the scene first.
      const isReady = isNew ? building : forAtMostASecond(building.catch(() => undefined));
      if (activate !== false) await ofAccount().activateScene(sceneId, show(sceneId), isReady);
      return { ok: true as const, applied: await building };
    }),
    'studio.setOverlay': answering(async ({ id, sourceId, visible }) => {
      const sceneId = requireSceneId(id);
      const overlay = { sceneId, sourceId: String(sourceId), visible: Boolean(visible) };
      const { service, missed } = ofAccount();
      const telling = service.press(sceneId, visibility(overlay.sourceId, overlay.visible));
      const studio = running();
      if (!studio) missed.add(overlay);
      await Promise.all([forAtMostASecond(telling), studio?.setOverlay(overlay)]);
      return { ok: true as const, applied: studio !== undefined };
    }),
  } satisfies Partial<BridgeHandlers>;
}

function requireSceneId(id: unknown): number {
  const sceneId = finiteNumber(id);
  if (sceneId === undefined) throw new Error('unknown scene');
  return sceneId;
}

/** What the streamer does with the service's scenes on a page: shows one, applies its edits, shows or hides an overlay. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import { answering } from '../bridge/answers.ts';
import { type ActivateScene, soon } from './active-scene.ts';
import { visibility } from './changes.ts';
import type { LiveScenes } from './live-scenes.ts';
import type { ServiceScenes } from './service-scenes.ts';

export interface PressesWorld {
  /** Of the studio that is up at that moment. */
  readonly running: () => LiveScenes | undefined;
  readonly service: ServiceScenes;
  readonly activateScene: ActivateScene;
}

export function pressHandlers({ running, service, activateScene }: PressesWorld) {
  const applyScene = async (sceneId: number, activate: boolean): Promise<boolean> => {
    const studio = running();
    if (!studio) return false;
    await studio.build(sceneId, activate);
    return true;
  };

  return {
    'studio.setScene': answering(async ({ id }) => {
      const sceneId = requireSceneId(id);
      const show = async () => (await running()?.show(sceneId)) ?? false;
      return { ok: true as const, applied: await activateScene(sceneId, show) };
    }),
    'studio.applyScene': answering(async ({ id, activate }) => {
      const sceneId = requireSceneId(id);
      const isShown = activate !== false && (await activateScene(sceneId, () => applyScene(sceneId, true)));
      // Another scene may have been chosen meanwhile, which takes back none of this one's edits.
      return { ok: true as const, applied: isShown || (await applyScene(sceneId, false)) };
    }),
    'studio.setOverlay': answering(async ({ id, sourceId, visible }) => {
      const sceneId = requireSceneId(id);
      const overlay = { sceneId, sourceId: String(sourceId), visible: Boolean(visible) };
      const telling = service.press(sceneId, visibility(overlay.sourceId, overlay.visible));
      const studio = running();
      await Promise.all([soon(telling), studio?.setOverlay(overlay)]);
      return { ok: true as const, applied: studio !== undefined };
    }),
  } satisfies Partial<BridgeHandlers>;
}

function requireSceneId(id: unknown): number {
  const sceneId = finiteNumber(id);
  if (sceneId === undefined) throw new Error('unknown scene');
  return sceneId;
}

/** Adds overlays to the scenes of the running OBS. */
import type { AddedOverlay } from '#protocol/bridge-records.ts';
import type { Result } from '#protocol/result.ts';
import { resolveOverlayInputName } from '#shared/overlay-names.ts';
import { finiteNumber, listOf, recordOf } from '#shared/outside-data.ts';
import { answering, refusal } from '../../bridge/answers.ts';
import type { ObsControls } from '../../managed-obs/index.ts';
import { type NewOverlayPage, overlayDefaults, overlaySettings } from './overlay-source.ts';

type Obs = Pick<ObsControls, 'ask' | 'listInputs' | 'videoSettings'>;

/** If the scene already has the overlay, only its page is updated, and it stays where the streamer has put it. */
export const addOverlayToScene = answering(async (obs: Obs, page: NewOverlayPage): Promise<Result<AddedOverlay>> => {
  const { sceneName } = page;
  const inputs = await obs.listInputs();
  const names = inputs.map(({ name }) => name);
  const inputName = resolveOverlayInputName(names, page.overlay);
  const existing = inputs.find(({ name }) => name === inputName);
  if (existing && existing.kind !== 'browser_source') return refusal('name_conflict');

  const { baseWidth, baseHeight } = await obs.videoSettings();
  const box = overlayDefaults(page.overlay, { width: baseWidth, height: baseHeight }, page.size);
  const inputSettings = overlaySettings(page, box);
  const place = async (request: string, input: object, action: string): Promise<Result<AddedOverlay>> => {
    const answer = await obs.ask(request, { sceneName, ...input, sceneItemEnabled: true });
    const sceneItemId = finiteNumber(answer.sceneItemId) ?? null;
    const sceneItemTransform = { positionX: box.x, positionY: box.y };
    // If OBS refuses the position, the overlay is still visible, only in another place.
    await obs.ask('SetSceneItemTransform', { sceneName, sceneItemId, sceneItemTransform }).catch(() => undefined);
    return { ok: true, via: 'live', action, inputName, sceneItemId };
  };
  if (!existing) return place('CreateInput', { inputName, inputKind: 'browser_source', inputSettings }, 'created');

  await obs.ask('SetInputSettings', { inputName, inputSettings, overlay: true });
  // If OBS doesn't answer, nothing is added, because the scene might get the overlay twice.
  const { sceneItems } = await obs.ask('GetSceneItemList', { sceneName });
  const item = listOf(sceneItems)
    .map(recordOf)
    .find(({ sourceName }) => sourceName === inputName);
  if (!item) return place('CreateSceneItem', { sourceName: inputName }, 'reused');
  return { ok: true, via: 'live', action: 'refreshed', inputName, sceneItemId: finiteNumber(item.sceneItemId) ?? null };
});

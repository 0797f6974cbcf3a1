/** Lets pages read and edit the running studio's scenes. The edits reach the service like edits in OBS's own window. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { refusal } from '../../bridge/answers.ts';
import type { LastingControls, ObsControls } from './obs-controls.ts';

export function obsHandlers(
  running: () => ObsControls | undefined,
  restarting: () => LastingControls | undefined = () => undefined,
) {
  /** While no studio runs, a page gets `withoutStudio`, so that it can always draw its lists. */
  const read =
    <Argument, Answer>(withoutStudio: Answer, ask: (obs: ObsControls, argument: Argument) => Promise<Answer>) =>
    async (argument: Argument): Promise<Answer> => {
      const obs = running();
      return obs ? ask(obs, argument) : withoutStudio;
    };
  const edit =
    <Argument, Answer>(run: (obs: ObsControls, argument: Argument) => Promise<Answer>) =>
    async (argument: Argument) => {
      const obs = running();
      return obs ? run(obs, argument) : refusal('studio_not_running');
    };
  /** Also counts while OBS starts again. */
  const press =
    <Argument, Answer>(run: (obs: LastingControls, argument: Argument) => Promise<Answer>) =>
    async (argument: Argument) => {
      const obs = running() ?? restarting();
      return obs ? run(obs, argument) : refusal('studio_not_running');
    };

  return {
    'obs.listVideoCaptureDevices': read({ ok: true, devices: [] }, async (obs) => ({
      ok: true,
      devices: await obs.listVideoCaptureDevices(),
    })),

    'obs.live.programScene': read({ ok: true, scene: null }, async (obs) => ({
      ok: true,
      scene: await obs.currentProgramScene(),
    })),
    'obs.live.sceneList': read({ ok: true, scenes: [], currentProgramSceneName: null }, async (obs) => ({
      ok: true,
      ...(await obs.listScenes()),
    })),
    'obs.live.videoSettings': read({ ok: true, baseWidth: 1920, baseHeight: 1080 }, async (obs) => ({
      ok: true,
      ...(await obs.videoSettings()),
    })),
    'obs.live.setProgramScene': press((obs, { sceneName }) => obs.setProgramScene(sceneName)),

    'obs.live.inputKinds': read({ ok: true, kinds: [] }, async (obs) => ({
      ok: true,
      kinds: await obs.listInputKinds(),
    })),
    'obs.live.inputs': read({ ok: true, inputs: [] }, async (obs) => ({ ok: true, inputs: await obs.listInputs() })),
    'obs.live.addInput': edit(async (obs, input) => obs.addInput(await inScene(obs, input))),
    'obs.live.inputSettings': edit((obs, inputName) => obs.getInputSettings(inputName)),
    'obs.live.inputDefaults': edit((obs, inputKind) => obs.getInputDefaults(inputKind)),
    'obs.live.setInputSettings': edit((obs, { inputName, settings }) => obs.setInputSettings(inputName, settings)),
    'obs.live.getInputVolume': edit((obs, inputName) => obs.getInputVolume(inputName)),
    'obs.live.setInputVolume': press((obs, { inputName, mul }) => obs.setInputVolume(inputName, mul)),
    'obs.live.getInputMute': edit((obs, inputName) => obs.getInputMute(inputName)),
    'obs.live.setInputMute': press((obs, { inputName, muted }) => obs.setInputMute(inputName, muted)),
    'obs.live.propertyItems': read({ ok: true, items: [] }, async (obs, { inputName, propertyName }) => ({
      ok: true,
      items: await obs.listPropertyItems(inputName, propertyName),
    })),

    'obs.live.filterKinds': read({ ok: true, kinds: [] }, async (obs) => ({
      ok: true,
      kinds: await obs.listFilterKinds(),
    })),
    'obs.live.sourceFilters': read({ ok: true, filters: [] }, async (obs, inputName) => ({
      ok: true,
      filters: await obs.listFilters(inputName),
    })),
    'obs.live.filterDefaults': edit((obs, kind) => obs.getFilterDefaults(kind)),
    'obs.live.addFilter': edit((obs, filter) => obs.addFilter(filter)),
    'obs.live.filter': edit((obs, { inputName, filterName }) => obs.getFilter(inputName, filterName)),
    'obs.live.setFilterSettings': edit((obs, { inputName, filterName, settings }) =>
      obs.setFilterSettings(inputName, filterName, settings),
    ),
    'obs.live.setFilterEnabled': edit((obs, { inputName, filterName, enabled }) =>
      obs.setFilterEnabled(inputName, filterName, enabled),
    ),
    'obs.live.removeFilter': edit((obs, { inputName, filterName }) => obs.removeFilter(inputName, filterName)),
    'obs.live.setFilterIndex': edit((obs, { inputName, filterName, index }) =>
      obs.setFilterIndex(inputName, filterName, index),
    ),

    'obs.live.sceneItems': read({ ok: true, scene: null, items: [] }, async (obs, sceneName) => {
      const scene = sceneName || (await obs.currentProgramScene());
      return { ok: true, scene, items: await obs.listSceneItems(scene) };
    }),
    'obs.live.sceneItemTransform': edit(async (obs, item) => obs.getSceneItemTransform(await inScene(obs, item))),
    'obs.live.setSceneItemTransform': edit(async (obs, item) => obs.setSceneItemTransform(await inScene(obs, item))),
    'obs.live.setSceneItemEnabled': edit(async (obs, item) => obs.setSceneItemEnabled(await inScene(obs, item))),
    'obs.live.setSceneItemLocked': edit(async (obs, item) => obs.setSceneItemLocked(await inScene(obs, item))),
    'obs.live.setSceneItemIndex': edit(async (obs, item) => obs.setSceneItemIndex(await inScene(obs, item))),
    'obs.live.duplicateSceneItem': edit(async (obs, { sceneName, sceneItemId }) =>
      obs.duplicateSceneItem(await inScene(obs, { sceneName, sceneItemId })),
    ),
    'obs.live.removeSceneItem': edit(async (obs, item) => obs.removeSceneItem(await inScene(obs, item))),

    'obs.live.screenshot': edit((obs, wanted) => obs.screenshot(wanted)),
    'obs.live.stats': edit((obs) => obs.stats()),
  } satisfies Partial<BridgeHandlers>;
}

/** A request that names no scene means the scene that OBS shows now. */
async function inScene<Fields extends { readonly sceneName?: unknown }>(
  obs: ObsControls,
  given: Fields,
): Promise<Fields> {
  return given.sceneName ? given : { ...given, sceneName: await obs.currentProgramScene() };
}

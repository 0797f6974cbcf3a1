/**
 * Answers for what this build can't do yet. Pages know them from PCs on which no studio runs. A new feature removes its
 * channels from here.
 */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { refusal } from './answers.ts';

const unavailable = () => refusal('unavailable');
const noStudio = () => refusal('studio_not_running');

export const unbuilt = {
  'cloudStudio.takeover': unavailable,
  'cloudStudio.cancelGoLive': unavailable,

  'studio.setScene': unavailable,
  'studio.applyScene': unavailable,
  'studio.setOverlay': unavailable,
  'studio.virtualCam': () => ({ ...unavailable(), running: false }),
  'studio.portraitPreview': unavailable,
  'studio.openAdvanced': unavailable,
  'studio.closeAdvanced': unavailable,
  'studio.getAdvancedState': () => ({ open: false }),

  'obs.getSettings': unavailable,
  'obs.setSettings': unavailable,
  'obs.listAudioInputs': unavailable,
  'obs.listVideoCaptureDevices': () => ({ ok: true, devices: [] }),
  'obs.managedScenes.status': unavailable,
  'obs.managedScenes.reimport': unavailable,
  'obs.overlay.scenes': unavailable,
  'obs.overlay.add': unavailable,
  'obs.placement.refresh': unavailable,
  'obs.audio.musicCapture.ensure': unavailable,
  'obs.audio.musicCapture.remove': unavailable,
  'obs.audio.musicCapture.status': unavailable,
  'obs.audio.nowPlayingMonitor.ensure': unavailable,
  'obs.audio.nowPlayingMonitor.status': unavailable,
  'obs.hotkeys.get': unavailable,
  'obs.hotkeys.set': unavailable,

  'obs.live.inputKinds': () => ({ ok: true, kinds: [] }),
  'obs.live.programScene': () => ({ ok: true, scene: null }),
  'obs.live.sceneList': () => ({ ok: true, scenes: [], currentProgramSceneName: null }),
  'obs.live.videoSettings': () => ({ ok: true, baseWidth: 1920, baseHeight: 1080 }),
  'obs.live.sceneItems': () => ({ ok: true, scene: null, items: [] }),
  'obs.live.inputs': () => ({ ok: true, inputs: [] }),
  'obs.live.propertyItems': () => ({ ok: true, items: [] }),
  'obs.live.filterKinds': () => ({ ok: true, kinds: [] }),
  'obs.live.sourceFilters': () => ({ ok: true, filters: [] }),
  'obs.live.setProgramScene': noStudio,
  'obs.live.addInput': noStudio,
  'obs.live.inputSettings': noStudio,
  'obs.live.inputDefaults': noStudio,
  'obs.live.setInputSettings': noStudio,
  'obs.live.getInputVolume': noStudio,
  'obs.live.setInputVolume': noStudio,
  'obs.live.getInputMute': noStudio,
  'obs.live.setInputMute': noStudio,
  'obs.live.filterDefaults': noStudio,
  'obs.live.addFilter': noStudio,
  'obs.live.filter': noStudio,
  'obs.live.setFilterSettings': noStudio,
  'obs.live.setFilterEnabled': noStudio,
  'obs.live.removeFilter': noStudio,
  'obs.live.setFilterIndex': noStudio,
  'obs.live.sceneItemTransform': noStudio,
  'obs.live.setSceneItemTransform': noStudio,
  'obs.live.setSceneItemEnabled': noStudio,
  'obs.live.setSceneItemLocked': noStudio,
  'obs.live.setSceneItemIndex': noStudio,
  'obs.live.duplicateSceneItem': noStudio,
  'obs.live.removeSceneItem': noStudio,
  'obs.live.screenshot': noStudio,
  'obs.live.stats': noStudio,
} satisfies Partial<BridgeHandlers>;

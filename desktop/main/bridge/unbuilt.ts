/**
 * Answers for what this build can't do yet. Pages know them from PCs on which no studio runs. A new feature removes its
 * channels from here.
 */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { refusal } from './answers.ts';

const unavailable = () => refusal('unavailable');

export const unbuilt = {
  'studio.virtualCam': () => ({ ...unavailable(), running: false }),
  'studio.openAdvanced': unavailable,
  'studio.closeAdvanced': unavailable,
  'studio.getAdvancedState': () => ({ open: false }),

  'obs.getSettings': unavailable,
  'obs.setSettings': unavailable,
  'obs.listAudioInputs': unavailable,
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
} satisfies Partial<BridgeHandlers>;

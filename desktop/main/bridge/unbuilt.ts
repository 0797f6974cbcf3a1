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
} satisfies Partial<BridgeHandlers>;

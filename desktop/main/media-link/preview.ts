/** Gives pages preview pictures of the program. A preview that fails is left out and never affects the broadcast. */
import { readFile, stat } from 'node:fs/promises';
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { StreamingProxy } from './streaming-proxy.ts';
import { answering } from '../bridge/answers.ts';

/** Frames come twice a second. An older frame was left by a media process that died. */
const FRESH_MS = 5000;

export function previewHandlers(
  streaming: Pick<StreamingProxy, 'previewFramePath' | 'previewFlvUrl' | 'setPreviewTranscodeActive'>,
): Pick<BridgeHandlers, 'studio.previewFrame' | 'studio.previewFlvUrl' | 'studio.previewTranscode'> {
  return {
    'studio.previewFrame': async () => {
      try {
        const path = await streaming.previewFramePath();
        const isFresh = Math.abs(Date.now() - (await stat(path)).mtimeMs) < FRESH_MS;
        const picture = isFresh && (await readFile(path, 'base64'));
        return picture ? `data:image/jpeg;base64,${picture}` : null;
      } catch {
        return null; // Nothing goes out, or the media process has just ended.
      }
    },
    'studio.previewFlvUrl': () => streaming.previewFlvUrl().catch(() => null),
    'studio.previewTranscode': answering(({ active }) => streaming.setPreviewTranscodeActive(Boolean(active))),
  };
}

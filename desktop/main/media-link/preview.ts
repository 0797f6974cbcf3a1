/**
 * Preview pictures of the program for pages. If a preview fails, the page gets no picture, and the broadcast goes on.
 */
import { readFile, stat } from 'node:fs/promises';
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { StreamingProxy } from './streaming-proxy.ts';
import { answering } from '../bridge/answers.ts';

/** New pictures come twice a second, so an older picture was left behind by a media process that died. */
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
        return null; // There is no preview picture while no broadcast runs, or right after the media process has died.
      }
    },
    'studio.previewFlvUrl': () => streaming.previewFlvUrl().catch(() => null),
    'studio.previewTranscode': answering(({ active }) => streaming.setPreviewTranscodeActive(Boolean(active))),
  };
}

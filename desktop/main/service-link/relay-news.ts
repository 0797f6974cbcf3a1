/** Tells the streamer when the cloud relay fails or recovers during a broadcast. */
import type { FallbackState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

const NEWS: Readonly<Record<FallbackState, { readonly title: string; readonly body: string }>> = {
  'local-fallback': {
    title: 'Vesk.Stream — Cloud relay failed',
    body: 'Falling back to direct broadcasting from your machine. Stream is still live.',
  },
  'cloud-failover': { title: 'Vesk.Stream — Cloud relay degraded', body: 'Switched to a backup cloud server.' },
  normal: { title: 'Vesk.Stream — Cloud relay restored', body: 'Back on cloud relay.' },
  recovering: { title: 'Vesk.Stream — Reconnecting', body: 'Cloud relay is back — reconnecting…' },
};

/**
 * Returns a function that takes every status of the media process. That function notifies the streamer when the relay
 * fails, when a backup takes over, and when the relay works again.
 */
export function createRelayNews(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  let lastState: FallbackState = 'normal';
  return ({ fallbackState, activeCloudHost }) => {
    if (fallbackState === lastState) return;
    lastState = fallbackState;
    // If no relay is in use, the state "normal" doesn't mean that the relay has recovered. The broadcast has only
    // stopped using it, as after a Stop.
    if (fallbackState !== 'normal' || activeCloudHost) tellStreamer(NEWS[fallbackState]);
  };
}

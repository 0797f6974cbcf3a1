/** Tells the streamer what has become of the cloud relay that carries the broadcast. */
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

/** Takes every status and tells each change once. */
export function createRelayNews(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  let lastState: FallbackState = 'normal';
  return ({ fallbackState, activeCloudHost }) => {
    if (fallbackState === lastState) return;
    lastState = fallbackState;
    // A Stop, or another choice of the streamer's, also ends a fall-back, and restores no relay.
    if (fallbackState !== 'normal' || activeCloudHost) tellStreamer(NEWS[fallbackState]);
  };
}

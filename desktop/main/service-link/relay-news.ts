/** Tells the streamer when the cloud relay fails or recovers during a broadcast. */
import type { FallbackState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createNews } from '#shared/news.ts';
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

export function createRelayNews(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  const isNew = createNews<FallbackState>('normal');
  return ({ fallbackState, activeCloudHost }) => {
    if (!isNew(fallbackState)) return;
    // Without a relay, "normal" only means that the broadcast no longer uses the relay, as after a Stop.
    if (fallbackState !== 'normal' || activeCloudHost) tellStreamer(NEWS[fallbackState]);
  };
}

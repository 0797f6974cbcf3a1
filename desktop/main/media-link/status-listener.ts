/** Passes each status of the media process on: to the streamer, the tray and every window. */
import type { Shell } from '#platform/shell/shell.ts';
import type { FallbackState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import { errorText } from '#shared/error-text.ts';

export interface StatusListenerWorld {
  readonly windows: Pick<Shell['windows'], 'all'>;
  readonly notify: Shell['desktop']['notify'];
  readonly refreshTray: (status: StatusEvent) => void;
  readonly openStreamerWindow: () => void;
}

export function createStatusListener(world: StatusListenerWorld): (status: StatusEvent) => void {
  const { windows, notify, refreshTray, openStreamerWindow } = world;
  let lastFallbackState: FallbackState = 'normal';

  const maybeNotifyFallback = ({ fallbackState }: StatusEvent) => {
    const news = fallbackNews(fallbackState, lastFallbackState);
    lastFallbackState = fallbackState;
    if (!news) return;
    try {
      notify({ ...news, onClick: openStreamerWindow });
    } catch (error) {
      console.error(`[notify] failed: ${errorText(error)}`);
    }
  };

  return (status) => {
    maybeNotifyFallback(status);
    refreshTray(status);
    for (const window of windows.all()) {
      window.send('streaming:status', status);
      window.send('delay:drain', status.delayDrain);
    }
  };
}

const NEWS: Readonly<Record<FallbackState, { readonly title: string; readonly body: string }>> = {
  'local-fallback': {
    title: 'Vesk.Stream — Cloud relay failed',
    body: 'Falling back to direct broadcasting from your machine. Stream is still live.',
  },
  'cloud-failover': { title: 'Vesk.Stream — Cloud relay degraded', body: 'Switched to a backup cloud server.' },
  normal: { title: 'Vesk.Stream — Cloud relay restored', body: 'Back on cloud relay.' },
  recovering: { title: 'Vesk.Stream — Reconnecting', body: 'Cloud relay is back — reconnecting…' },
};

function fallbackNews(now: FallbackState, before: FallbackState) {
  return now === before ? undefined : NEWS[now];
}

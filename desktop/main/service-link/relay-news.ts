/** Tells the streamer what has become of the cloud relay that carries the broadcast. */
import type { ShellDesktop } from '#platform/shell/shell.ts';
import type { FallbackState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import { errorText } from '#shared/error-text.ts';

export interface RelayNewsWorld {
  readonly notify: ShellDesktop['notify'];
  readonly openStreamerWindow: () => void;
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

/** Takes every status and notifies of each change once. */
export function createRelayNews({ notify, openStreamerWindow }: RelayNewsWorld): (status: StatusEvent) => void {
  let lastState: FallbackState = 'normal';
  return ({ fallbackState }) => {
    if (fallbackState === lastState) return;
    lastState = fallbackState;
    try {
      notify({ ...NEWS[fallbackState], onClick: openStreamerWindow });
    } catch (error) {
      console.error(`[notify] failed: ${errorText(error)}`);
    }
  };
}

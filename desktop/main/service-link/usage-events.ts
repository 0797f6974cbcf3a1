/**
 * Tells the service when the streamer begins to send a picture, from any source, and when no source sends a picture any
 * more.
 */
import { platformWord } from '#platform/os/platform-word.ts';
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { Account } from '../app/account.ts';
import type { StreamingProxy } from '../media-link/index.ts';

/** Whether the app tells the service how it is used. */
const USAGE_STATS_ENABLED = true;

export interface UsageWorld {
  readonly account: Pick<Account, 'forOwner'>;
  readonly streaming: Pick<StreamingProxy, 'activePlatforms' | 'shadow'>;
  readonly appVersion: string;
  readonly now?: () => number;
}

interface UsageEvent {
  readonly type: 'stream_start' | 'stream_stop';
  readonly durationSec?: number;
  readonly os?: string | null;
  readonly appVersion?: string;
}

/**
 * Takes the list of the sources that send a picture now. Tells the service when the list is no longer empty, and when
 * it becomes empty again.
 */
export type UsageEvents = (liveSlots: readonly string[]) => void;

export function createUsageEvents({ account, streaming, appVersion, now = steadyNow }: UsageWorld): UsageEvents {
  /**
   * The stream that the app has reported to the service. Undefined while no source sends a picture. With `apiFetch`,
   * the app reports the end of the stream for the same account as its start.
   */
  let live: { readonly since: number; readonly apiFetch: ApiFetch } | undefined;

  const send = async (apiFetch: ApiFetch, event: UsageEvent) => {
    if (!USAGE_STATS_ENABLED) return;
    const mode = streaming.shadow.cloudRelay.enabled ? 'cloud' : 'local';
    const platforms = await streaming.activePlatforms().catch(() => []);
    await apiFetch('/api/analytics/desktop-event', { method: 'POST', body: { ...event, mode, platforms } });
  };

  return ({ length }) => {
    if (length > 0 && !live) {
      live = { since: now(), apiFetch: account.forOwner() };
      void send(live.apiFetch, { type: 'stream_start', os: platformWord(), appVersion });
    } else if (length === 0 && live) {
      const { since, apiFetch } = live;
      live = undefined;
      void send(apiFetch, { type: 'stream_stop', durationSec: Math.round((now() - since) / 1000) });
    }
  };
}

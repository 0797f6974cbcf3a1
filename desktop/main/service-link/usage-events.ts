/** Tells the service when the streamer begins to send a picture, and when no source sends a picture any more. */
import { platformWord } from '#platform/os/platform-word.ts';
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { Account } from '../app/account.ts';
import type { StreamingProxy } from '../media-link/index.ts';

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

/** Takes the sources that send a picture now. */
export type UsageEvents = (liveSlots: readonly string[]) => void;

export function createUsageEvents({ account, streaming, appVersion, now = steadyNow }: UsageWorld): UsageEvents {
  /** `apiFetch` reports the end of the stream for the same account as its start. */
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

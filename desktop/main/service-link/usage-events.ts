/** Tells the service when the streamer's first source begins and when the last one ends. */
import { platformWord } from '#platform/os/platform-word.ts';
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { StreamingProxy } from '../media-link/index.ts';

/** While this is off, the service hears nothing of how the app is used. */
const USAGE_STATS_ENABLED = true;

export interface UsageWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<StreamingProxy, 'activePlatforms' | 'shadow'>;
  readonly appVersion: string;
  readonly now?: () => number;
}

/** Takes the sources that have a picture now. */
export type UsageEvents = (liveSlots: readonly string[]) => void;

export function createUsageEvents({ apiFetch, streaming, appVersion, now = steadyNow }: UsageWorld): UsageEvents {
  let liveSince: number | undefined;

  const send = async (event: { type: string; durationSec?: number; os?: string | null; appVersion?: string }) => {
    if (!USAGE_STATS_ENABLED) return;
    const mode = streaming.shadow.cloudRelay.enabled ? 'cloud' : 'local';
    const platforms = await streaming.activePlatforms().catch(() => []);
    await apiFetch('/api/analytics/desktop-event', { method: 'POST', body: { ...event, mode, platforms } });
  };

  return ({ length }) => {
    if (length > 0 && liveSince === undefined) {
      liveSince = now();
      void send({ type: 'stream_start', os: platformWord(), appVersion });
    } else if (length === 0 && liveSince !== undefined) {
      const durationSec = Math.round((now() - liveSince) / 1000);
      liveSince = undefined;
      void send({ type: 'stream_stop', durationSec });
    }
  };
}

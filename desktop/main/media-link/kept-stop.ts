/**
 * Carries a Stop over a restart of the app. The streamer's OBS goes on trying to connect meanwhile, and must not put
 * them back on air when it succeeds.
 */
import type { Preferences } from '../app/preferences.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

/** An OBS that publishes later than this has been started anew, so the Stop no longer counts. */
const KEPT_MS = 10 * 60_000;

export interface KeptStop {
  /** While the app quits, before the broadcast ends with it. */
  readonly keep: () => void;
  /** Before the ingest opens. */
  readonly repeat: () => void;
}

export function createKeptStop(
  { readPrefs, writePref }: Preferences,
  streaming: Pick<StreamingProxy, 'shadow' | 'stopFanOutOnly'>,
): KeptStop {
  return {
    keep() {
      if (streaming.shadow.isStreamerObsStopped) writePref('ownObsStoppedAt', Date.now());
    },
    repeat() {
      const { ownObsStoppedAt } = readPrefs();
      if (typeof ownObsStoppedAt !== 'number') return;
      const ageMs = Date.now() - ownObsStoppedAt;
      if (ageMs >= 0 && ageMs < KEPT_MS) streaming.stopFanOutOnly();
    },
  };
}

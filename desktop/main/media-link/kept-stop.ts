/**
 * Carries a Stop over a restart of the app. The streamer's OBS goes on trying to connect meanwhile, and must not put
 * them back on air when it succeeds. An OBS that is only started afterwards has nothing to do with an earlier Stop.
 */
import { every } from '#platform/os/every.ts';
import type { Preferences } from '../app/preferences.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

/** An OBS that publishes later than this has been started anew, so the Stop no longer counts. */
const KEPT_MS = 10 * 60_000;
/** An app that crashes leaves the time at which it was last seen running. */
const SIGN_OF_LIFE_MS = 60_000;

export interface KeptStop {
  /** Before the ingest opens. */
  readonly repeat: () => void;
  /** While the app quits, before the broadcast ends with it. */
  readonly keep: () => void;
}

export function createKeptStop(
  { readPrefs, writePref }: Preferences,
  streaming: Pick<
    StreamingProxy,
    'streamerObs' | 'on' | 'expectStreamerObs' | 'expectNoStreamerObs' | 'stopFanOutOnly'
  >,
  quitting: AbortSignal,
): KeptStop {
  let isKept = false;
  const isStopped = () => streaming.streamerObs === 'stopped';
  const keep = () => {
    if (isStopped() || isKept) writePref('ownObsStoppedAt', isStopped() ? Date.now() : null);
    isKept = isStopped();
  };
  let isObsThere = false;
  const noteObs = () => {
    if (isObsThere === (streaming.streamerObs !== 'absent')) return;
    isObsThere = !isObsThere;
    writePref('isOwnObsThere', isObsThere);
  };

  return {
    keep,
    repeat() {
      const { ownObsStoppedAt, isOwnObsThere } = readPrefs();
      if (isOwnObsThere !== true) streaming.expectNoStreamerObs();
      if (typeof ownObsStoppedAt === 'number') {
        isKept = true;
        // Below 0 when the PC's clock was put back: in doubt they stay off air.
        const ageMs = Date.now() - ownObsStoppedAt;
        if (ageMs < KEPT_MS) {
          streaming.expectStreamerObs();
          streaming.stopFanOutOnly();
        }
      }
      // The end of the app stops everything, which is no Stop of the streamer's.
      streaming.on('status', () => {
        if (quitting.aborted) return;
        noteObs();
        if (isStopped() !== isKept) keep();
      });
      every(SIGN_OF_LIFE_MS, 'kept-stop', keep, quitting);
    },
  };
}

/**
 * Remembers a Stop when the app restarts: the streamer's OBS then connects again by itself, and must not put the
 * streamer back on air. The Stop doesn't count for an OBS that the streamer starts later.
 */
import { every } from '#platform/os/every.ts';
import type { Preferences } from '../app/preferences.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

/**
 * When the app was closed for longer than this, the Stop no longer counts: an OBS that connects then was started anew.
 */
const KEPT_MS = 10 * 60_000;
/** While a Stop counts, the app stores the time this often, so that its next run knows when a crashed app ended. */
const SIGN_OF_LIFE_MS = 60_000;

export interface KeptStop {
  /** Call before the ingest opens: repeats the Stop from the last run of the app. */
  readonly repeat: () => void;
  /** Call when the app quits, before it ends the broadcast. */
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
  const noteObs = (isThere: boolean) => {
    if (isObsThere === isThere) return;
    isObsThere = isThere;
    writePref('isOwnObsThere', isThere);
  };

  return {
    keep,
    repeat() {
      const { ownObsStoppedAt, isOwnObsThere } = readPrefs();
      if (isOwnObsThere !== true) streaming.expectNoStreamerObs();
      if (typeof ownObsStoppedAt === 'number') {
        isKept = true;
        // The age is below 0 if the PC's clock was set back. In doubt the streamer stays off air.
        const ageMs = Date.now() - ownObsStoppedAt;
        if (ageMs < KEPT_MS) {
          streaming.expectStreamerObs();
          streaming.stopFanOutOnly();
        }
      }
      streaming.on('status', ({ _shadow: { isObsSending } }) => {
        // An OBS that connects while the app quits tries to connect again, and a Stop in the next run has to hold it.
        if (quitting.aborted && isObsSending) noteObs(true);
        // When the app quits it stops every broadcast, but that isn't a Stop of the streamer.
        if (quitting.aborted) return;
        noteObs(streaming.streamerObs !== 'absent');
        if (isStopped() !== isKept) keep();
      });
      every(SIGN_OF_LIFE_MS, 'kept-stop', keep, quitting);
    },
  };
}

/**
 * Remembers a Stop when the app restarts. If the streamer's OBS connects within a minute after the restart, OBS has
 * probably done so by itself, and the app keeps OBS off air. A later connection counts as a new stream.
 */
import { every } from '#platform/os/every.ts';
import type { Preferences } from '../app/preferences.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

/**
 * If the app starts again within this time after its end, the streamer's last Stop still keeps the streamer's OBS off
 * air. After a longer time, a picture from that OBS probably belongs to a new stream.
 */
const KEPT_MS = 10 * 60_000;
/**
 * How often the app saves the time while a Stop keeps the streamer's OBS off air. After a crash, the saved time tells
 * when the app ended.
 */
const SIGN_OF_LIFE_MS = 60_000;
/** How long the streamer's OBS may take to connect again after the app has started. */
const CONNECT_MS = 60_000;

export interface KeptStop {
  /**
   * Repeats the streamer's Stop after a short restart of the app, so that the streamer's OBS stays off air. Call this
   * function before OBS can connect.
   */
  readonly repeat: () => void;
  /**
   * Saves whether the app keeps the streamer's OBS off air, so that OBS also stays off air after a restart of the app.
   * When the app quits, call this function before the app ends the broadcast.
   */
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
      isObsThere = isOwnObsThere === true;
      if (!isObsThere) streaming.expectNoStreamerObs();
      if (typeof ownObsStoppedAt === 'number') {
        isKept = true;
        // The age of the Stop is negative if the PC's clock was set back. In doubt, the Stop still keeps the streamer's
        // OBS off air.
        const ageMs = Date.now() - ownObsStoppedAt;
        if (ageMs < KEPT_MS) {
          streaming.expectStreamerObs();
          streaming.stopFanOutOnly();
        }
      }
      const startedAt = performance.now();
      let hasObsCome = false;
      streaming.on('status', ({ _shadow: { isObsSending } }) => {
        hasObsCome ||= isObsSending;
        if (quitting.aborted) {
          // The streamer's OBS may connect while the app quits. The app saves that, because OBS will connect again
          // after the app's next start. If the streamer presses Stop before OBS is back, OBS must stay off air.
          if (isObsSending) noteObs(true);
          // When the app quits, it stops every broadcast itself. That doesn't count as a Stop of the streamer.
          return;
        }
        const isThere = streaming.streamerObs !== 'absent';
        // After the app's start, the streamer's OBS may still be trying to connect, until it has connected once or a
        // minute has passed.
        const isAbsenceSure = hasObsCome || performance.now() - startedAt >= CONNECT_MS;
        if (isThere || isAbsenceSure) noteObs(isThere);
        if (isStopped() !== isKept) keep();
      });
      every(SIGN_OF_LIFE_MS, 'kept-stop', keep, quitting);
    },
  };
}

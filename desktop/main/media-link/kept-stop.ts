/**
 * After a restart of the app, the streamer's OBS may connect again by itself. The app then keeps OBS off air if the
 * streamer had pressed Stop before the restart, or if the app was closed for more than ten minutes.
 */
import { uptime } from 'node:os';
import { every } from '#platform/os/every.ts';
import type { StreamerObsState } from '#protocol/streaming-snapshot.ts';
import { LONGEST_OBS_PAUSE_MS } from '#shared/ingest/local-ingest.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import type { Preferences } from '../app/preferences.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

/**
 * If the app starts again within this time after its end, the streamer's last Stop still keeps the streamer's OBS off
 * air. An OBS that loses its connection tries to connect again for almost three hours.
 */
const KEPT_MS = 3 * 60 * 60_000;
/** If the app was closed for this long, the broadcast of the streamer's OBS is over. */
const OVER_MS = 10 * 60_000;
/**
 * How often the app saves the time while the streamer's OBS is connected. After a crash, the saved time tells when the
 * app ended.
 */
const SIGN_OF_LIFE_MS = 60_000;
/** How long the streamer's OBS may take to connect again after the app has started. */
const CONNECT_MS = 60_000;

/** The preferences that store when a Stop last kept the streamer's OBS off air, and when this OBS was last live. */
const SAVED_AS = { stopped: 'ownObsStoppedAt', publishing: 'ownObsLiveAt' } as const;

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
  /** Returns how long the PC has been running, in seconds. */
  runsSec = uptime,
): KeptStop {
  let saved: StreamerObsState = 'absent';
  const keep = () => {
    const { streamerObs } = streaming;
    if (saved !== 'absent' && saved !== streamerObs) writePref(SAVED_AS[saved], null);
    if (streamerObs !== 'absent') writePref(SAVED_AS[streamerObs], Date.now());
    saved = streamerObs;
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
      const { ownObsStoppedAt, ownObsLiveAt, isOwnObsThere } = readPrefs();
      isObsThere = isOwnObsThere === true;
      if (!isObsThere) streaming.expectNoStreamerObs();
      const stoppedAt = finiteNumber(ownObsStoppedAt);
      const liveAt = finiteNumber(ownObsLiveAt);
      if (stoppedAt !== undefined) saved = 'stopped';
      else if (liveAt !== undefined) saved = 'publishing';
      // The time is negative if the PC's clock was set back. In doubt, a Stop still keeps the streamer's OBS off air.
      const awayMs = Date.now() - (stoppedAt ?? liveAt ?? -Infinity);
      const isOver = saved === 'stopped' || awayMs >= OVER_MS;
      // An OBS that was streaming before the PC restarted doesn't connect again.
      const mayObsRun = awayMs < runsSec() * 1000;
      if (isOver && mayObsRun && awayMs < KEPT_MS) {
        // While the app is closed, OBS pauses longer and longer before it tries to connect again, but never longer than
        // the app has been closed.
        streaming.expectStreamerObs(awayMs < 0 ? LONGEST_OBS_PAUSE_MS : Math.min(awayMs, LONGEST_OBS_PAUSE_MS));
        streaming.stopFanOutOnly();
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
        if (streaming.streamerObs !== saved) keep();
      });
      every(SIGN_OF_LIFE_MS, 'kept-stop', keep, quitting);
    },
  };
}

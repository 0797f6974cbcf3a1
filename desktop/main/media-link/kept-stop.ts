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
/** How long the streamer's OBS may take to connect again after the app has started, besides the pause of OBS. */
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
    'streamerObs' | 'shadow' | 'on' | 'expectStreamerObs' | 'streamerObsMayReturn' | 'stopFanOutOnly'
  >,
  quitting: AbortSignal,
  /** Returns how long the PC has been running, in seconds. */
  runsSec = uptime,
): KeptStop {
  let saved: StreamerObsState = 'absent';
  /** When the streamer's OBS was last connected. */
  let seenAt = Date.now();
  /** Until when the streamer's OBS may connect to continue a stream from before the app's start. */
  let returnDueUntil = 0;
  const isReturnDue = () => performance.now() < returnDueUntil;

  const stateNow = (): StreamerObsState =>
    streaming.streamerObs === 'absent' && isReturnDue() ? 'publishing' : streaming.streamerObs;
  const keep = () => {
    const state = stateNow();
    if (streaming.shadow.isObsSending) seenAt = Date.now();
    if (saved !== 'absent' && saved !== state) writePref(SAVED_AS[saved], null);
    // Keeps the old time while OBS isn't connected, because the pauses between its attempts grow from that time on.
    if (state !== 'absent') writePref(SAVED_AS[state], seenAt);
    saved = state;
  };

  return {
    keep,
    repeat() {
      const { ownObsStoppedAt, ownObsLiveAt } = readPrefs();
      const stoppedAt = finiteNumber(ownObsStoppedAt);
      const liveAt = finiteNumber(ownObsLiveAt);
      if (stoppedAt !== undefined) saved = 'stopped';
      else if (liveAt !== undefined) saved = 'publishing';
      seenAt = stoppedAt ?? liveAt ?? seenAt;
      // The time is negative if the PC's clock was set back. In doubt, a Stop still keeps the streamer's OBS off air.
      const awayMs = Date.now() - seenAt;
      // An OBS that was streaming before the PC restarted doesn't connect again.
      const mayReturn = saved !== 'absent' && awayMs < Math.min(KEPT_MS, runsSec() * 1000);
      // While the app is closed, OBS pauses longer and longer before it tries to connect again, but never longer than
      // the app has been closed.
      const pauseMs = awayMs < 0 ? LONGEST_OBS_PAUSE_MS : Math.min(awayMs, LONGEST_OBS_PAUSE_MS);
      streaming.streamerObsMayReturn(mayReturn ? pauseMs : null);
      if (mayReturn) returnDueUntil = performance.now() + CONNECT_MS + pauseMs;
      if (mayReturn && (saved === 'stopped' || awayMs >= OVER_MS)) {
        streaming.expectStreamerObs(pauseMs);
        streaming.stopFanOutOnly();
      }
      streaming.on('status', ({ _shadow: { isObsSending } }) => {
        if (isObsSending) returnDueUntil = 0;
        if (!quitting.aborted) {
          if (stateNow() !== saved) keep();
        } else if (isObsSending && saved === 'absent') {
          // The streamer's OBS has connected while the app quits. The app saves that, because OBS will connect again
          // after the app's next start. The app saves nothing else now, because it ends every broadcast itself when it
          // quits, and that doesn't count as a Stop of the streamer.
          writePref(SAVED_AS.publishing, Date.now());
        }
      });
      every(SIGN_OF_LIFE_MS, 'kept-stop', keep, quitting);
    },
  };
}

/**
 * Keeps the stream delay over a short restart of the app. The streamer's OBS then goes on air again by itself, and
 * viewers must not see it earlier than before.
 */
import { isDeepStrictEqual } from 'node:util';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { finiteNumber, isRecord, recordOf } from '#shared/outside-data.ts';
import type { LastRun } from '../app/last-run.ts';
import type { Preferences } from '../app/preferences.ts';
import type { StreamingProxy } from '../media-link/index.ts';

/** Longer than the ten minutes after which the streamer's OBS no longer goes on air by itself. */
const KEPT_MS = 15 * 60_000;

export function createKeptDelay(
  { readPrefs, writePref }: Preferences,
  streaming: Pick<StreamingProxy, 'on' | 'off' | 'restoreDelay'>,
  lastRun: LastRun,
) {
  let sec = 0;
  let request: unknown;
  const save = () => writePref('streamDelay', { sec, request });
  const note = ({ _shadow: { state, delayTargetSec } }: StatusEvent) => {
    // A new media process reports "stopped" until it knows the delay.
    if (state === 'stopped' || delayTargetSec === sec) return;
    sec = delayTargetSec;
    save();
  };
  return {
    /** Returns the request of the service that the app carried out before the restart, if there is any. */
    restore(): unknown {
      const saved = recordOf(readPrefs().streamDelay);
      // Earlier versions of the app saved the time together with the delay.
      const endedAt = finiteNumber(saved.savedAt) ?? lastRun.endedAt();
      // Negative if the PC's clock was set back. In doubt, the delay still counts.
      if (Date.now() - endedAt < KEPT_MS) {
        sec = finiteNumber(saved.sec) ?? 0;
        request = saved.request;
      }
      save();
      if (sec > 0) streaming.restoreDelay(sec);
      streaming.on('status', note);
      return request;
    },
    /** The delay stays as it is for the next run of the app, whatever happens to it until the app has quit. */
    keep: () => void streaming.off('status', note),
    /** Saved, so that the app doesn't carry out the request again after a restart. */
    noteRequest(latest: unknown): void {
      if (!isRecord(latest) || isDeepStrictEqual(latest, request)) return;
      request = latest;
      save();
    },
    /** Otherwise the app would ignore the next account if it asked for the same after a restart. */
    ownerChanged(): void {
      request = undefined;
      save();
    },
  };
}

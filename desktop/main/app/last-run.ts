/** What the app keeps over a restart, such as the stream delay, counts only for some time after the last run. */
import { every } from '#platform/os/every.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import type { Feature } from './feature.ts';
import type { Preferences } from './preferences.ts';

const SIGN_OF_LIFE_MS = 60_000;

export interface LastRun {
  /** In milliseconds since 1970. */
  readonly endedAt: () => number;
}

export function createLastRun({ readPrefs, writePref }: Preferences, quitting: AbortSignal) {
  let endedAt = -Infinity;
  const note = () => writePref('ranAt', Date.now());
  return {
    endedAt: () => endedAt,
    whenReady: {
      '[startup] time of the last run failed'() {
        endedAt = finiteNumber(readPrefs().ranAt) ?? -Infinity;
        note();
        every(SIGN_OF_LIFE_MS, 'last-run', note, quitting);
      },
    },
    whenQuitting: () => ({ '[quit] time of this run': note }),
  } satisfies Feature & LastRun;
}

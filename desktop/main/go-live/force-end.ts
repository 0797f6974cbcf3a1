/**
 * "End for everyone", pressed on the phone or in the web app. The relay's status tells of it for a while, and this PC
 * follows it once.
 */
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import { recordOf } from '#shared/outside-data.ts';
import type { StreamingProxy } from '../media-link/index.ts';

const PROBES = 3;
const PROBE_PAUSE_MS = 800;

export interface ForceEndWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<StreamingProxy, 'forceEndDesktopIrl'>;
  readonly onForceEnd: () => void;
}

export interface ForceEnd {
  readonly follow: (status: Readonly<Record<string, unknown>>) => void;
  /** Every source has gone dark: a phone that was stopped, and didn't drop, has just told the relay so. */
  readonly probe: () => Promise<void>;
}

export const isForceEnd = ({ forceEnd, activeSession }: Readonly<Record<string, unknown>>): boolean =>
  Boolean(forceEnd) || Boolean(recordOf(activeSession).forceEnd);

export function createForceEnd({ apiFetch, streaming, onForceEnd }: ForceEndWorld): ForceEnd {
  let isSeen = false;
  const obey = (log: string) => {
    isSeen = true;
    console.log(log);
    onForceEnd();
    streaming.forceEndDesktopIrl();
  };
  return {
    follow(status) {
      if (!isForceEnd(status)) isSeen = false;
      else if (!isSeen) obey('[reconcile] relay force-end ("End for everyone") — clean desktop teardown (no card)');
    },
    async probe() {
      for (let probe = 1; probe <= PROBES && !isSeen; probe++) {
        const { ok, data } = await apiFetch('/api/streaming/relay/status');
        if (isSeen) return;
        if (ok && isForceEnd(recordOf(data))) {
          return obey('[studio] both-dark + relay force-end → clean teardown (no card)');
        }
        if (probe < PROBES) await sleep(PROBE_PAUSE_MS);
      }
    },
  };
}

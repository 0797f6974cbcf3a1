/**
 * The service's `studioDesired`, which all of the streamer's devices share. Turned on elsewhere, it is a Go Live; what
 * this app has written itself is no news, nor is what stood before it looked.
 */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { ServiceStatus } from '../service-link/index.ts';
import type { ModeFlags } from './remote-go-live.ts';

export interface DesiredStudio {
  /** Stands at once for this app, whatever the service says; a whole mode only if the service takes it. */
  readonly write: (isDesired: boolean, mode?: ModeFlags) => Promise<boolean>;
  /** Nothing when the status can't know yet what was written last. */
  readonly read: (status: ServiceStatus) => { readonly isDesired: boolean; readonly isNews: boolean } | undefined;
  /** What the service says next may be older than the press that has just come. */
  readonly takeNextAsKnown: () => void;
  /** Another account may sign in, whose studio was desired all along. */
  readonly forget: () => void;
}

export function createDesiredStudio(apiFetch: ApiFetch): DesiredStudio {
  let known: boolean | undefined;
  let isOffUnwritten = false;
  let writtenAt = -Infinity;
  let writes = 0;

  const write: DesiredStudio['write'] = async (isDesired, mode) => {
    known = isDesired;
    isOffUnwritten = !isDesired;
    writtenAt = Infinity;
    const turn = ++writes;
    const body = { ...mode, studioDesired: isDesired };
    const { ok } = await apiFetch('/api/streaming/settings/shared', { method: 'PUT', body });
    if (turn !== writes) return ok; // Another one is under way.
    writtenAt = performance.now();
    if (ok || mode) isOffUnwritten = false;
    if (!ok && mode) known = undefined;
    return ok;
  };

  return {
    write,
    read({ shared, askedAt }) {
      if (askedAt <= writtenAt) return undefined;
      if (isOffUnwritten) {
        void write(false);
        return { isDesired: false, isNews: false };
      }
      const isDesired = Boolean(shared.studioDesired);
      const isNews = known === false && isDesired;
      known = isDesired;
      return { isDesired, isNews };
    },
    takeNextAsKnown: () => void (known = undefined),
    forget() {
      known = undefined;
      isOffUnwritten = false;
    },
  };
}

/**
 * The service's `studioDesired`, which all of the streamer's devices share. Turned on elsewhere, it is a Go Live; what
 * this app has written itself is no news, nor is what stood before it looked.
 */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { ServiceStatus } from '../service-link/index.ts';

export interface DesiredStudio {
  /** Stands at once for this app, whatever the service says. */
  readonly write: (isDesired: boolean) => Promise<void>;
  /** Nothing when the status can't know yet what was written last. */
  readonly read: (status: ServiceStatus) => { readonly isDesired: boolean; readonly isNews: boolean } | undefined;
  /** Another account may sign in, whose studio was desired all along. */
  readonly forget: () => void;
}

export function createDesiredStudio(apiFetch: ApiFetch): DesiredStudio {
  let known: boolean | undefined;
  let isOffUnwritten = false;
  let writtenAt = -Infinity;
  let writes = 0;

  const write = async (isDesired: boolean) => {
    known = isDesired;
    isOffUnwritten = !isDesired;
    writtenAt = Infinity;
    const turn = ++writes;
    const body = { studioDesired: isDesired };
    const { ok } = await apiFetch('/api/streaming/settings/shared', { method: 'PUT', body });
    if (turn !== writes) return; // Another one is under way.
    writtenAt = performance.now();
    if (ok) isOffUnwritten = false;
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
    forget() {
      known = undefined;
      isOffUnwritten = false;
    },
  };
}

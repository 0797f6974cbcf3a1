/** Holds the queue of song requests at the service, or releases it. */
import type { ApiFetch } from '#protocol/api-result.ts';

export interface QueueHold {
  /** Resolves when the service has been told, or when a newer order has taken this one's place. */
  readonly set: (isOn: boolean) => Promise<void>;
  readonly release: () => Promise<void>;
}

export function createQueueHold(apiFetch: ApiFetch): QueueHold {
  let wanted = false;
  let isTold = true;
  let sending: Promise<void> | undefined;

  /** One request at a time: a renewal that overtook the release would keep a request waiting in silence. */
  const tell = async () => {
    while (!isTold) {
      isTold = true;
      await apiFetch('/api/media/local/hold', { method: 'POST', body: { hold: wanted } });
    }
    sending = undefined;
  };

  const set = (isOn: boolean) => {
    wanted = isOn;
    isTold = false;
    return (sending ??= tell());
  };
  return { set, release: async () => (wanted ? set(false) : undefined) };
}

/** Holds the queue of song requests at the service, or releases it. */
import type { ApiFetch } from '#protocol/api-result.ts';

export interface QueueHold {
  /** Resolves once the latest order was sent to the service. */
  readonly set: (isOn: boolean) => Promise<void>;
  readonly release: () => Promise<void>;
}

const AGAIN_MS = 3000;

export function createQueueHold(apiFetch: ApiFetch): QueueHold {
  let wanted = false;
  let isTold = true;
  /** The service may still hold the queue: it was asked to, and hasn't confirmed a release since. */
  let isHeld = false;
  let sending: Promise<void> | undefined;
  let again: NodeJS.Timeout | undefined;

  /** One request at a time: a renewal that overtook the release would keep a request waiting in silence. */
  const tell = async () => {
    while (!isTold) {
      isTold = true;
      const hold = wanted;
      const { ok } = await apiFetch('/api/media/local/hold', { method: 'POST', body: { hold } });
      if (hold || ok) isHeld = hold;
    }
    sending = undefined;
    // A failed release is repeated in the background. A failed hold isn't, since the policy renews it anyway.
    if (isHeld && !wanted) again = setTimeout(() => void set(false), AGAIN_MS).unref();
  };

  const set = (isOn: boolean) => {
    clearTimeout(again);
    wanted = isOn;
    isTold = false;
    return (sending ??= tell());
  };
  return { set, release: async () => (wanted || isHeld ? set(false) : undefined) };
}

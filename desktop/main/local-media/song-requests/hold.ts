/** Tells the service when viewers' song requests must wait, so that the streamer's own song can play to its end. */
import type { ApiFetch } from '#protocol/api-result.ts';

export interface QueueHold {
  /** Resolves once the service has answered, or the request has failed. */
  readonly set: (isOn: boolean) => Promise<void>;
  readonly release: () => Promise<void>;
}

const AGAIN_MS = 3000;

export function createQueueHold(apiFetch: ApiFetch): QueueHold {
  let wanted = false;
  let isTold = true;
  /** Stays true until the service has confirmed that song requests can play again. */
  let isHeld = false;
  let sending: Promise<void> | undefined;
  let again: NodeJS.Timeout | undefined;

  /** Sends one message at a time, so that an old message can't arrive after a newer message. */
  const tell = async () => {
    while (!isTold) {
      isTold = true;
      const hold = wanted;
      const { ok } = await apiFetch('/api/media/local/hold', { method: 'POST', body: { hold } });
      if (hold || ok) isHeld = hold;
    }
    sending = undefined;
    // If the service didn't get the message that song requests may play again, the app repeats it.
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

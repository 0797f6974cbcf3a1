/** Turns the cloud relay on for a Go Live and off again, in the order in which the streamer has pressed. */
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { createInTurn } from '#shared/in-turn.ts';
import type { ServiceStatus } from '../service-link/index.ts';

/** A relay that stays on goes on showing viewers its reconnect card. */
const TRY_OFF_FOR_MS = 30_000;
const TRY_AGAIN_MS = 2000;

export interface RelaySwitch {
  readonly turnOn: () => Promise<ApiResult>;
  /** Asks again until the service has done it, or somebody turns the relay on. */
  readonly turnOff: () => Promise<void>;
  /** Takes the writing of settings that turn the relay off too. Answers whether they were written. */
  readonly turnOffWith: (write: () => Promise<boolean>) => Promise<boolean>;
  /** Whether it was this app that has turned the relay off. */
  readonly isOffByUs: () => boolean;
  readonly follow: (status: ServiceStatus) => void;
}

export function createRelaySwitch(apiFetch: ApiFetch): RelaySwitch {
  const inTurn = createInTurn();
  const set = (word: 'enable' | 'disable') => apiFetch(`/api/streaming/relay/${word}`, { method: 'POST', body: {} });
  let presses = 0;
  let isOffByUs = false;

  return {
    turnOn() {
      presses += 1;
      isOffByUs = false;
      return inTurn(() => set('enable'));
    },
    turnOff() {
      const press = ++presses;
      isOffByUs = true;
      return inTurn(async () => {
        const limit = performance.now() + TRY_OFF_FOR_MS;
        while (press === presses && !(await set('disable')).ok && performance.now() < limit) await sleep(TRY_AGAIN_MS);
      });
    },
    async turnOffWith(write) {
      isOffByUs = true;
      const isWritten = await write();
      if (!isWritten) isOffByUs = false;
      return isWritten;
    },
    isOffByUs: () => isOffByUs,
    follow({ body }) {
      if (body.enabled !== true) isOffByUs = false;
    },
  };
}

/** Makes the media process fetch the phone's picture from the cloud relay. */
import { studioPlayUrl } from '#platform/os/config.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { EngineCommands } from '#protocol/engine-methods.ts';
import type { Result } from '#protocol/result.ts';
import { filledText, recordOf } from '#shared/outside-data.ts';
import { refusal } from '../bridge/answers.ts';
import { endRelaySession } from './relay-session.ts';

const RETRY_MS = 15_000;

export interface PhoneWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<EngineCommands, 'startIrl' | 'stopIrl'>;
}

export interface Phone {
  /** Fetches the phone's picture. Tries again every 15 seconds, for example until somebody has signed in. */
  readonly autoArmIrl: () => void;
  /** The new account has a phone of its own. */
  readonly ownerChanged: () => void;
  readonly handlers: Pick<BridgeHandlers, 'irl.start' | 'irl.stop'>;
}

export function createPhone({ apiFetch, streaming }: PhoneWorld): Phone {
  let retry: NodeJS.Timeout | undefined;
  /** Aborted when the streamer stops the phone's picture, so that a start that is still under way gives up. */
  let stopped = new AbortController();
  let isArmed = false;

  const armIrl = async (): Promise<Result<{ already?: true }>> => {
    if (isArmed) return { ok: true, already: true };
    const { signal } = stopped;
    const { data } = await apiFetch('/api/streaming/relay/studio-key');
    const answer = recordOf(data);
    const host = filledText(answer.host);
    const studioKey = filledText(answer.studioKey);
    if (!host || !studioKey) return refusal('could not fetch studio key (log in?)');
    if (signal.aborted) return refusal('stopped');
    isArmed = true;
    streaming.startIrl({ relayStudioUrl: studioPlayUrl(host, answer.rtmpPort, studioKey) });
    return { ok: true };
  };

  const autoArmIrl = async (): Promise<void> => {
    const { signal } = stopped;
    const { ok } = await armIrl();
    if (!ok && !signal.aborted) retry = setTimeout(() => void autoArmIrl(), RETRY_MS).unref();
  };

  return {
    autoArmIrl: () => void autoArmIrl(),
    ownerChanged() {
      if (!isArmed) return;
      isArmed = false;
      streaming.stopIrl();
      void autoArmIrl();
    },
    handlers: {
      'irl.start': armIrl,
      'irl.stop': async () => {
        stopped.abort();
        stopped = new AbortController();
        clearTimeout(retry);
        isArmed = false;
        streaming.stopIrl();
        await endRelaySession(apiFetch);
        return { ok: true };
      },
    },
  };
}

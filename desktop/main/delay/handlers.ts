/** Answers what pages ask about the stream delay. The answers of the media process go to the pages unchanged. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { finiteNumber, recordOf } from '#shared/outside-data.ts';
import type { StreamingProxy } from '../media-link/index.ts';
import type { DelayRequests } from './requests.ts';

type DelayChannel = Extract<keyof BridgeHandlers, `delay.${string}`>;

export function delayHandlers(
  streaming: StreamingProxy,
  requests: () => Pick<DelayRequests, 'giveWay' | 'chooseCard' | 'chooseDrainOnStop'>,
): Pick<BridgeHandlers, DelayChannel> {
  return {
    'delay.state': () => streaming.delayState(),
    'delay.set'({ sec, opts }) {
      requests().giveWay();
      return streaming.setDelay(finiteNumber(sec) ?? 0, { jumpCutConfirmed: recordOf(opts).jumpCutConfirmed === true });
    },
    'delay.preflight': ({ sec }) => streaming.delayPreflight(finiteNumber(sec) ?? 0),
    'delay.card': ({ spec }) => requests().chooseCard(spec),
    'delay.drain'() {
      requests().giveWay();
      return streaming.drainDelay();
    },
    'delay.cutNow'() {
      requests().giveWay();
      return streaming.cutDelay();
    },
    'delay.drainOnStop': ({ on }) => {
      requests().chooseDrainOnStop(on !== false);
      return { ok: true };
    },
  };
}

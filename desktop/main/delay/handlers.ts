/** The stream delay: the engine decides, and its answers reach the page as they are. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { finiteNumber, recordOf } from '#shared/outside-data.ts';
import type { StreamingProxy } from '../media-link/index.ts';

type DelayChannel = Extract<keyof BridgeHandlers, `delay.${string}`>;

export function delayHandlers(streaming: StreamingProxy): Pick<BridgeHandlers, DelayChannel> {
  return {
    'delay.state': () => streaming.delayState(),
    'delay.set': ({ sec, opts }) =>
      streaming.setDelay(finiteNumber(sec) ?? 0, { jumpCutConfirmed: recordOf(opts).jumpCutConfirmed === true }),
    'delay.preflight': ({ sec }) => streaming.delayPreflight(finiteNumber(sec) ?? 0),
    'delay.card': ({ spec }) => streaming.setDelayCard(spec),
    'delay.drain': () => streaming.drainDelay(),
    'delay.cutNow': () => streaming.cutDelay(),
    'delay.drainOnStop': ({ on }) => {
      streaming.setDelayDrainOnStop(on !== false);
      return { ok: true };
    },
  };
}

/** Simulates the stream delay. It stores no pictures, only the length of the delay. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { type DelayReply, PHASE } from '#shared/irl/delay/delay-pipe.ts';
import { FALLBACK } from '#shared/irl/source-policy.ts';
import { StreamDelay } from '../../desktop/media/delay/delay-control.ts';
import type { DelayHost } from '../../desktop/media/delay/delay-host.ts';
import type { SwitcherHost } from '../../desktop/media/engine/parts.ts';
import type { Streaming } from '../../desktop/media/engine/streaming.ts';
import { withoutFeatures } from '../../desktop/media/engine/testing/without-features.ts';

const DONE: DelayReply = { ok: true, reason: '' };

export function createPaperDelay(engine: Streaming, switcher: SwitcherHost): StreamDelay {
  let delaySec = 0;
  let end: NodeJS.Timeout | undefined;
  const set = (sec: number) => {
    clearTimeout(end);
    end = undefined;
    delaySec = sec;
  };
  let noSourceSince: number | undefined;
  /** Without a source, viewers see the rest of the delayed pictures, and then the delay's card. */
  const hasRunDry = () => {
    noSourceSince = switcher.activeSource() === FALLBACK ? (noSourceSince ?? steadyNow()) : undefined;
    return steadyNow() - (noSourceSince ?? Infinity) > delaySec * 1000;
  };
  const host: DelayHost = {
    get hostsDelay() {
      return switcher.activeSource() !== null;
    },
    programKbps: undefined,
    programFps: undefined,
    builtInCardPath: '',
    delaySpool: undefined,
    lockedCanvas: () => switcher.lockedCanvas(),
    setDelay(sec) {
      if (end) return { ok: false, reason: 'draining', targetSec: delaySec, clamped: false };
      set(sec);
      return { ...DONE, targetSec: sec, clamped: false };
    },
    delayState: () => ({
      ...withoutFeatures().delay.delayState(),
      activeSec: delaySec,
      targetSec: delaySec,
      phase: delaySec === 0 ? PHASE.OFF : hasRunDry() ? PHASE.BUILDING : PHASE.LIVE,
    }),
    drainDelay() {
      end ??= setTimeout(() => {
        set(0);
        control.drained();
      }, delaySec * 1000);
      return DONE;
    },
    cutDelay() {
      set(0);
      return DONE;
    },
    delayActive: () => delaySec > 0,
    holdBack: () => undefined,
    cardFits: () => Promise.resolve(),
    setDelayCardTags: () => DONE,
    setDelayCountdownTags: () => DONE,
    appendDelayCardTags: () => ({ ok: false, reason: 'no card', pending: 0 }),
  };
  const control = new StreamDelay(engine, host, { multitrack: false });
  return control;
}

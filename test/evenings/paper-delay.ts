/** Simulates the stream delay. It stores no pictures, only the length of the delay. */
import type { DelayReply } from '#shared/irl/delay/delay-pipe.ts';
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
      phase: delaySec > 0 ? 'live' : 'off',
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

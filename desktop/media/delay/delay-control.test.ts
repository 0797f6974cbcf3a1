import { beforeEach, expect, test, vi } from 'vitest';
import { NO_DELAY } from '#shared/irl/delay/delay-pipe.ts';
import { StreamDelay } from './delay-control.ts';
import type { DelayHost } from './delay-host.ts';

vi.spyOn(console, 'log').mockReturnValue();

const DONE = { ok: true, reason: '' };

let asked: string[];
let host: { hostsDelay: boolean; fit: () => void };
let delay: StreamDelay;

beforeEach(() => {
  asked = [];
  let fit = (): void => {};
  const card = new Promise<void>((resolve) => (fit = resolve));
  const state = { hostsDelay: true, fit };
  const irl: DelayHost = {
    get hostsDelay() {
      return state.hostsDelay;
    },
    programKbps: 8000,
    builtInCardPath: '',
    delaySpool: undefined,
    lockedCanvas: () => ({ width: 1280, height: 720 }),
    setDelay(sec) {
      asked.push(`set ${sec}`);
      return { ...DONE, targetSec: sec, clamped: false };
    },
    delayState: () => NO_DELAY,
    drainDelay: () => DONE,
    cutDelay() {
      asked.push('cut');
      return DONE;
    },
    delayActive: () => false,
    holdBack: (isHeldBack) => void asked.push(isHeldBack ? 'hold' : 'let pass'),
    cardFits: () => card,
    setDelayCardTags: () => DONE,
    setDelayCountdownTags: () => DONE,
    appendDelayCardTags: () => ({ ...DONE, pending: 0 }),
  };
  host = state;
  delay = new StreamDelay(
    {
      emitStatus: () => {},
      endProgramReaders: () => {},
      fanoutAudioTrackCount: () => 1,
      broadcast: {
        isLive: true,
        stopFanOutOnly: () => {},
        programPlayedOut: () => false,
        fanOut: { hasProcesses: false },
      },
    },
    irl,
    { multitrack: false },
  );
});

test('a request that waits for its card gives way to a later one', async () => {
  const early = delay.setDelay(60);
  const late = delay.setDelay(10);
  host.fit();
  expect(await early).toMatchObject({ ok: false, reason: 'overtaken' });
  expect(await late).toMatchObject({ ok: true, targetSec: 10 });
  expect(asked).toEqual(['set 10']);
});

test('and to a cut', async () => {
  const early = delay.setDelay(60);
  delay.cutDelay();
  host.fit();
  expect(await early).toMatchObject({ ok: false });
  expect([asked, delay.targetSec]).toEqual([['cut'], 0]);
});

test('nothing of a new broadcast passes before its delay is in force', async () => {
  delay.restoreDelay(20);
  delay.broadcastBegins();
  expect(asked).toEqual(['hold']);
  host.fit();
  await vi.waitFor(() => expect(asked).toEqual(['hold', 'set 20', 'let pass']));
});

test('the streamer is told when a broadcast goes out without the delay that was set', () => {
  delay.restoreDelay(20);
  expect(delay.trouble).toBeNull();
  host.hostsDelay = false;
  expect(delay.trouble).toContain('without the delay');
});

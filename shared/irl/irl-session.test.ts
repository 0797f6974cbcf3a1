import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { MemoryDelaySpool } from './delay/delay-spool-memory.ts';
import { IrlSession, type IrlSessionOptions, type SwitchEvent } from './irl-session.ts';
import { SOUND_HEADER, body, tag, videoHeader } from './testing/tags.ts';

const START = 1_000_000;
const HD = videoHeader(1280, 720);
/** `mark` names the source that sends the picture, or is "-" for the card. */
const picture = (isKeyframe: boolean, mark: string): Uint8Array =>
  body([isKeyframe ? 0x17 : 0x27, 1, mark.charCodeAt(0)]);
const CARD = [0, 33, 66].map((at) => tag('video', at, picture(at === 0, '-')));

const silent = { log: () => {}, warn: vi.fn() };

let published: { at: number; mark: string; timestamp: number }[];
let url: string;
let publishes: number;
let isStopped: boolean;
let events: string[];
let session: IrlSession;

class Publisher {
  constructor(programUrl: string) {
    url = programUrl;
    publishes++;
  }
  startPush(): void {}
  pushVideo(payload: Uint8Array, timestamp: number): void {
    if (payload[1] === 1) published.push({ at: elapsed(), mark: String.fromCharCode(payload[2] ?? 0), timestamp });
  }
  pushAudio(): void {}
  stop(): void {
    isStopped = true;
  }
}

const elapsed = (): number => Date.now() - START;

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  published = [];
  events = [];
  publishes = 0;
  isStopped = false;
  silent.warn.mockClear();
});

afterEach(() => {
  session.stop();
  vi.useRealTimers();
});

function begin(options: Partial<IrlSessionOptions> = {}): void {
  const onSwitch = ({ at, from = 'none', to, reason }: SwitchEvent): number =>
    events.push(`${at - START} ${from}→${to} ${reason}`);
  session = new IrlSession({ sessionId: 1, rtmpClient: Publisher, fbTags: CARD, onSwitch, log: silent, ...options });
}

/** Sends 20 pictures a second until the returned function is called. */
function publish(slot: string, { header = HD, keyframeMs = 2000, timestamp = 0 } = {}): () => void {
  session.attach(slot);
  session.seedSeqHeaders(slot, header, SOUND_HEADER);
  const timer = setInterval(() => {
    const isKeyframe = timestamp % keyframeMs === 0;
    session.onVideo(slot, picture(isKeyframe, slot), timestamp, isKeyframe);
    timestamp += 50;
  }, 50);
  return () => clearInterval(timer);
}

/** The sources and cards that viewers saw, each with the time at which it appeared. */
function seen(): string[] {
  const changes = published.filter(({ mark }, at) => mark !== published[at - 1]?.mark);
  return changes.map(({ mark, at }) => `${at} ${mark}`);
}

test('a cable that is pulled and plugged in again never leaves the program without a picture for long', () => {
  begin();
  const unplug = publish('A');
  publish('B');
  vi.advanceTimersByTime(10_000);
  unplug();
  vi.advanceTimersByTime(10_000);
  publish('A');
  vi.advanceTimersByTime(12_000);
  expect(url).toBe('rtmp://127.0.0.1:1935/mixed/1');
  expect(events).toEqual(['250 none→A cold_start', '13000 A→B mobile_unhealthy', '28250 B→A mobile_recovered']);
  expect(seen()).toEqual(['2050 A', '14050 B', '30050 A']);
  const times = published.map(({ timestamp }) => timestamp);
  expect(times.every((time, at) => at === 0 || time > (times[at - 1] ?? 0))).toBe(true);
});

test('a source that was sending before the session began is shown with its next key frame', () => {
  begin();
  publish('A', { timestamp: 50 });
  vi.advanceTimersByTime(3000);
  expect(seen()).toEqual(['2000 A']);
});

describe('the Connection Lost card', () => {
  test('covers the time in which every source is dark', () => {
    begin();
    const unplug = publish('A');
    vi.advanceTimersByTime(6000);
    unplug();
    vi.advanceTimersByTime(10_000);
    publish('A');
    vi.advanceTimersByTime(3000);
    expect(events.slice(1)).toEqual(['11000 A→FB both_dark', '17250 FB→A recover_to_mobile']);
    expect(seen()).toEqual(['2050 A', '11033 -', '18050 A']);
  });

  test('comes at once when the sources are known to be gone, and only once', () => {
    begin();
    publish('A')();
    vi.advanceTimersByTime(500);
    session.forceFallback();
    session.forceFallback();
    vi.advanceTimersByTime(1000);
    expect(events).toEqual(['500 none→FB both_disconnected']);
    expect(published).toHaveLength(31);
  });

  test('can be switched off and on, and then plays at its normal speed', () => {
    begin({ reconnectCardEnabled: false });
    session.forceFallback();
    vi.advanceTimersByTime(600_000);
    expect(published).toEqual([]);
    session.reconnectCardEnabled = true;
    vi.advanceTimersByTime(1000);
    expect(published.length).toBeLessThan(31);
    expect(seen()).toEqual(['600283 -']);
  });
});

describe('a source in another size', () => {
  const FULL_HD = videoHeader(1920, 1080);

  test('changes the size of the program if it was the last one on air', () => {
    begin();
    const end = publish('B');
    vi.advanceTimersByTime(5000);
    end();
    session.forceFallback();
    publish('B', { header: FULL_HD });
    vi.advanceTimersByTime(4000);
    expect(seen().slice(-2)).toEqual([expect.stringMatching(/ -$/), expect.stringMatching(/ B$/)]);
    expect([session.lockedCanvas(), publishes]).toEqual([{ width: 1920, height: 1080 }, 2]);
  });

  test('is seen once the delay has played all that it held', () => {
    begin({ delaySpool: new MemoryDelaySpool(), delayCardTags: CARD });
    const end = publish('A');
    vi.advanceTimersByTime(5000);
    session.setDelay(10);
    vi.advanceTimersByTime(20_000);
    end();
    publish('A', { header: FULL_HD });
    vi.advanceTimersByTime(9000);
    expect(publishes).toBe(1);
    vi.advanceTimersByTime(3000);
    expect([publishes, session.delayState().phase]).toEqual([2, 'live']);
  });

  test('makes way for another source that has the size of the program', () => {
    begin();
    const end = publish('A');
    publish('B');
    vi.advanceTimersByTime(5000);
    end();
    publish('A', { header: FULL_HD });
    vi.advanceTimersByTime(20_000);
    expect(seen().slice(1)).toEqual([expect.stringMatching(/ B$/)]);
    expect([session.incompatibleSlots(), publishes]).toEqual([['A'], 1]);
  });

  test('is no longer refused once it sends the right size', () => {
    begin();
    const unplug = publish('A');
    vi.advanceTimersByTime(5000);
    const end = publish('B', { header: FULL_HD });
    unplug();
    vi.advanceTimersByTime(8000);
    expect(session.incompatibleDetail()).toEqual([{ slot: 'B', width: 1920, height: 1080 }]);
    expect(seen().at(-1)).toMatch(/ -$/);
    end();
    session.feedContentVideo('B', HD, 0);
    publish('B');
    vi.advanceTimersByTime(4000);
    expect(session.incompatibleSlots()).toEqual([]);
    expect(seen().at(-1)).toMatch(/ B$/);
  });

  test.each([
    ['half a minute after the phone is lost, if it was there before the phone', 'BA', false, ['16283 -', '48050 B']],
    ['soon after the phone is lost, if it began after the phone', 'AB', false, ['16283 -', '24050 B']],
    ['at once when the streamer has ended the phone', 'BA', true, ['12050 B']],
  ])('takes over %s', (_when, order, isEnded, changes) => {
    begin();
    const ends = new Map(order.split('').map((slot) => [slot, publish(slot, slot === 'B' ? { header: FULL_HD } : {})]));
    vi.advanceTimersByTime(10_000);
    ends.get('A')?.();
    if (isEnded) session.markSlotEnded('A', 'graceful');
    vi.advanceTimersByTime(50_000);
    expect(seen()).toEqual(['2050 A', ...changes]);
  });
});

test('when the streamer has ended a source, the next key frame of the other source is on air', () => {
  begin();
  const end = publish('A');
  publish('B');
  vi.advanceTimersByTime(9500);
  end();
  session.markSlotEnded('A', 'graceful');
  vi.advanceTimersByTime(5000);
  expect(seen()).toEqual(['2050 A', '10050 B']);
});

test('a switch to a source without key frames is given up and asked for again', () => {
  begin();
  publish('A', { keyframeMs: Infinity })();
  publish('B', { keyframeMs: 1e9 });
  vi.advanceTimersByTime(50); // This picture is the only key frame.
  vi.advanceTimersByTime(10_000);
  expect(events).toEqual(['250 none→B cold_start', '4750 none→B cold_start', '9250 none→B cold_start']);
  expect(silent.warn).toHaveBeenCalledWith('[irl 1] switch to B timed out (no keyframe)');
  expect(published).toEqual([]);
});

describe('a source whose picture is missing makes way for another', () => {
  /** The source counts as live, although the switcher gets no picture from it. */
  const showLife = (slot: string) => setInterval(() => session.recordHealthVideo(slot, 100, true), 50);

  test('from the start', () => {
    begin();
    session.attach('A');
    showLife('A');
    publish('B');
    vi.advanceTimersByTime(5000);
    expect(events).toEqual(['250 none→B cold_start']);
    expect(seen()).toEqual(['2050 B']);
  });

  test('when its picture stops', () => {
    begin();
    const stopPicture = publish('A');
    showLife('A');
    publish('B');
    vi.advanceTimersByTime(5000);
    stopPicture();
    vi.advanceTimersByTime(20_000);
    expect(events.slice(1)).toEqual(['8000 A→B mobile_unhealthy']);
  });
});

test('a stall of this process does not count as silence of a source', () => {
  begin();
  publish('A');
  vi.advanceTimersByTime(5000);
  vi.setSystemTime(START + 15_000);
  session.forgiveStall(10_000);
  vi.advanceTimersByTime(5000);
  expect(events).toHaveLength(1);
});

test('a night’s sleep of the PC that is reported late hides neither that a source is back nor that it goes dark again', () => {
  const night = 9 * 3_600_000;
  begin();
  const unplug = publish('A');
  vi.advanceTimersByTime(5000);
  session.forceFallback();
  vi.advanceTimersByTime(1500);
  session.forgiveStall(night);
  vi.advanceTimersByTime(5000);
  expect(events.at(-1)).toMatch('FB→A recover_to_mobile');
  session.forgiveStall(night);
  unplug();
  vi.advanceTimersByTime(5000);
  expect(events.at(-1)).toMatch('A→FB both_dark');
});

test('the caller can end the session from within a switch', () => {
  begin({ onSwitch: () => session.stop() });
  session.forceFallback();
  expect(isStopped).toBe(true);
  expect(vi.getTimerCount()).toBe(0);

  begin({ onSwitch: ({ to }) => to === 'FB' && session.stop() });
  const unplug = publish('A');
  vi.advanceTimersByTime(5000);
  unplug();
  vi.advanceTimersByTime(10_000);
  expect(vi.getTimerCount()).toBe(0);
});

describe('the delay', () => {
  test('is refused without a spool', () => {
    begin();
    const reason = 'no-studio';
    expect(session.setDelay(10)).toEqual({ ok: false, targetSec: 0, clamped: false, reason });
    expect([session.drainDelay(), session.cutDelay(), session.setDelayCardTags([])]).toEqual(
      Array(3).fill({ ok: false, reason }),
    );
    expect(session.appendDelayCardTags(CARD)).toEqual({ ok: false, reason, pending: 0 });
    expect(session.delayState()).toMatchObject({ phase: 'off', host: 'none', unavailableReason: reason });
  });

  test('runs no timer while it is off, and covers a dark source with the pictures it holds once it is on', () => {
    const drained: number[] = [];
    begin({
      delaySpool: new MemoryDelaySpool(),
      delayCardTags: CARD,
      onDelayDrained: ({ at }) => drained.push(at - START),
    });
    const unplug = publish('A');
    vi.advanceTimersByTime(5000);
    expect(vi.getTimerCount()).toBe(2); // One timer belongs to the switcher, and the other to the test's source.
    expect(session.setDelay(20).ok).toBe(true);
    vi.advanceTimersByTime(25_000);
    published = [];
    unplug();
    vi.advanceTimersByTime(15_000);
    expect(seen()).toEqual([expect.stringMatching(/ A$/)]);
    expect(events.at(-1)).toMatch(/both_dark$/);

    session.drainDelay();
    vi.advanceTimersByTime(10_000);
    expect(drained).toHaveLength(1);
    expect(seen().at(-1)).toMatch(/ -$/);
  });
});

import { beforeEach, describe, expect, test, vi } from 'vitest';
import { DelayPipe, type DelayPipeOptions } from './delay-pipe.ts';
import { MemoryDelaySpool } from './delay-spool-memory.ts';
import type { FlvTag } from '../flv.ts';
import { body, frame, keyframe, sound, tag } from '../testing/tags.ts';

/** Each picture carries a mark, which tells what viewers saw. */
const CARD = 200;
const COUNTDOWN = 201;
const SEGMENT = 202;
/** One second with ten pictures. */
const clip = (mark: number): FlvTag[] =>
  secondsFrom(0, 10).map((at) => tag('video', at === 9 ? 967 : at * 100, picture(at === 0, mark)));

const HEADER_A = Uint8Array.of(0x17, 0, 1);
const HEADER_B = Uint8Array.of(0x17, 0, 2);

function picture(isKeyframe: boolean, mark: number): Uint8Array {
  return body([isKeyframe ? 0x17 : 0x27, 1, mark]);
}

interface Aired {
  at: number;
  mark: number | 'header A' | 'header B';
  isKeyframe: boolean;
  timestamp: number;
}

let now: number;
let aired: Aired[];
let emptied: number;
let pipe: DelayPipe;
/** The timestamp of the next picture. */
let programTime: number;
let mark: number;

beforeEach(() => {
  now = 0;
  aired = [];
  emptied = 0;
  programTime = 0;
  mark = 0;
  pipe = build();
});

function build(options: Partial<DelayPipeOptions> = {}): DelayPipe {
  return new DelayPipe({
    onOutput: ({ payload, timestamp }) => aired.push({ at: now, timestamp, ...read(payload) }),
    spool: new MemoryDelaySpool(),
    cardTags: clip(CARD),
    now: () => now,
    host: 'desktop',
    onEmpty: () => emptied++,
    ...options,
  });
}

function read([first = 0, type = 0, value = 0]: Uint8Array): Pick<Aired, 'mark' | 'isKeyframe'> {
  if (type === 0) return { mark: value === 1 ? 'header A' : 'header B', isKeyframe: false };
  return { mark: value, isKeyframe: first === 0x17 };
}

/** Ten pictures a second, each marked with the second of the program to which it belongs. */
function run(seconds: number, { isLive = true, groupMs = 2000 } = {}): void {
  for (let step = 0; step < seconds * 10; step++, programTime += 100, now += 100) {
    mark = Math.floor(programTime / 1000);
    if (isLive) pipe.push(tag('video', programTime, picture(programTime % groupMs === 0, mark)));
    pipe.tick();
  }
}

/** The marks of the pictures that viewers saw. Equal marks in a row count once. */
function seen(): (number | string)[] {
  const marks = aired.splice(0).map((picture) => picture.mark);
  return marks.filter((value, at) => value !== marks[at - 1]);
}

const secondsFrom = (first: number, count: number): number[] => Array.from({ length: count }, (_, at) => first + at);

describe('without a delay', () => {
  test('every tag goes straight on as it is, and no spool is touched', () => {
    const out: FlvTag[] = [];
    const untouched = vi.fn();
    const spool = { append: untouched, readInto: untouched, bytes: untouched, reset: untouched, destroy: untouched };
    pipe = build({ onOutput: (tag) => out.push(tag), spool });
    const tags = [keyframe(0), sound(0), frame(33), sound(30), frame(1_000_000)];
    for (const tag of tags) pipe.push(tag);
    pipe.tick();
    expect(out).toEqual(tags);
    expect(out[0]?.payload).toBe(tags[0]?.payload);
    expect(pipe.isActive()).toBe(false);
    expect(untouched).not.toHaveBeenCalled();
  });

  test('two pictures never share a time', () => {
    pipe.push(frame(33));
    pipe.push(frame(33));
    expect(aired.map(({ timestamp }) => timestamp)).toEqual([33, 34]);
  });
});

describe('a delay of 10 s', () => {
  beforeEach(() => {
    pipe.push(tag('video', 0, HEADER_A));
    run(1);
    aired = [];
    expect(pipe.setTarget(10)).toEqual({ ok: true, targetSec: 10, clamped: false, reason: '' });
    expect(seen()).toEqual([CARD]);
  });

  test('shows the card until it is built and then misses nothing, however the source changes meanwhile', () => {
    expect(pipe.state()).toMatchObject({ phase: 'building', activeSec: 0, resumeInSec: 10 });
    run(7);
    pipe.push(tag('video', programTime, HEADER_B));
    run(4);
    expect(seen()).toEqual([CARD]);
    run(10);
    expect(seen()).toEqual(['header A', ...secondsFrom(2, 6), 'header B', ...secondsFrom(8, 4)]);
    expect(pipe.state()).toMatchObject({ phase: 'live', activeSec: 10, resumeInSec: 0, absorbedSec: 0 });
  });

  test('keeps time stamps rising and the pace of the clock through every change', () => {
    aired = [];
    run(20);
    pipe.setTarget(15);
    run(20);
    pipe.setTarget(5, { jumpCutConfirmed: true });
    run(10);
    pipe.setTarget(0, { jumpCutConfirmed: true });
    run(5);
    const steps = aired.slice(1).map(({ timestamp }, at) => timestamp - (aired[at]?.timestamp ?? 0));
    expect(Math.min(...steps)).toBeGreaterThan(0);
    expect(Math.max(...steps)).toBeLessThanOrEqual(200);
    const drift = aired.map(({ at, timestamp }) => timestamp - at);
    // Each change between the card and the program makes the timestamps fall behind the clock by one more picture.
    expect(Math.max(...drift) - Math.min(...drift)).toBeLessThan(1000);
  });

  test('is raised while viewers see the card, and the program goes on from the key frame at which it stopped', () => {
    run(20);
    aired = [];
    pipe.setTarget(15);
    run(20);
    const marks = seen();
    const card = marks.indexOf(CARD);
    expect(marks.slice(card - 1, card + 3)).toEqual([11, CARD, 'header A', 12]);
    expect(pipe.state()).toMatchObject({ activeSec: 15, targetSec: 15 });
  });

  test('is lowered by a jump to a key frame, without a card', () => {
    run(20);
    aired = [];
    expect(pipe.setTarget(4).reason).toBe('jump-cut-not-confirmed');
    expect(pipe.setTarget(4, { jumpCutConfirmed: true }).ok).toBe(true);
    run(1);
    expect(seen().slice(0, 2)).toEqual(['header A', 18]);
    expect(pipe.state()).toMatchObject({ phase: 'live', activeSec: 3, absorbedSec: 0 });
  });

  test.each([
    ['at its beginning', 0],
    ['on air', 20],
  ])('that was raised by mistake %s is set back without a loss and without a longer wait', (_when, heldSec) => {
    run(heldSec);
    pipe.setTarget(3600);
    run(4);
    expect(pipe.state().phase).toBe('building');
    pipe.setTarget(10, { jumpCutConfirmed: true });
    run(9);
    const { phase, activeSec } = pipe.state();
    expect(phase).toBe('live');
    // Up to two seconds may be missing, because a delayed program can begin only at a key frame.
    expect(activeSec).toBeGreaterThanOrEqual(8);
    expect(activeSec).toBeLessThanOrEqual(10);
  });

  test('that a dropout has made shorter than a new, lower target skips nothing', () => {
    run(21);
    run(8, { isLive: false });
    aired = [];
    pipe.setTarget(5, { jumpCutConfirmed: true });
    run(1);
    expect(seen()).not.toContain('header A');
    expect(pipe.state()).toMatchObject({ phase: 'live', targetSec: 5 });
  });

  test('is raised to the latest target, even if the target changes at once', () => {
    run(20);
    pipe.setTarget(40);
    pipe.setTarget(20, { jumpCutConfirmed: true });
    run(15);
    expect(pipe.state()).toMatchObject({ phase: 'live', activeSec: 20 });
  });

  test('is removed at the next key frame, and the card covers the wait', () => {
    run(20);
    aired = [];
    pipe.setTarget(0, { jumpCutConfirmed: true });
    run(3);
    expect(seen()).toEqual([CARD, 'header A', 22, 23]);
    expect(pipe.state()).toMatchObject({ phase: 'off', targetSec: 0, bufferedBytes: 0 });
  });

  test('can be set again while the card still covers its removal', () => {
    run(20);
    pipe.setTarget(0, { jumpCutConfirmed: true });
    expect(pipe.setTarget(5).ok).toBe(true);
    run(12);
    expect(pipe.state()).toMatchObject({ phase: 'live', activeSec: 5 });
  });

  test('hides a dropout that is shorter than the delay, and shows the card in a longer dropout', () => {
    run(20);
    aired = [];
    run(6, { isLive: false });
    run(1);
    expect(seen()).not.toContain(CARD);
    expect(pipe.state()).toMatchObject({ phase: 'live', activeSec: 4, absorbedSec: 6 });
    run(5, { isLive: false });
    expect(seen()).toContain(CARD);
    run(14);
    expect(pipe.state()).toMatchObject({ phase: 'live', activeSec: 10 });
  });

  test('still delays the program after the PC has slept for a moment', () => {
    run(20);
    aired = [];
    now += 15_000;
    run(5);
    expect(seen()).toEqual([...secondsFrom(11, 10), CARD]);
  });

  test('goes on where it was after the PC has slept for longer', () => {
    run(20);
    aired = [];
    now += 60_000;
    run(5);
    expect([seen(), pipe.state().activeSec]).toEqual([secondsFrom(11, 5), 10]);
  });

  test('plays to its end when it is drained, and can be cut', () => {
    run(20);
    aired = [];
    expect([pipe.drain(), pipe.drain()]).toEqual([
      { ok: true, reason: '' },
      { ok: true, reason: '' },
    ]);
    expect(pipe.setTarget(20).reason).toBe('draining');
    run(9);
    expect(emptied).toBe(0);
    run(1);
    expect(emptied).toBe(1);
    run(2);
    // At the end, viewers get the program without a delay again.
    expect(seen()).toEqual([...secondsFrom(11, 10), 'header A', 32]);
    pipe.setTarget(10);
    run(5);
    pipe.cutNow();
    expect([emptied, pipe.isActive(), pipe.state().bufferedBytes]).toEqual([2, false, 0]);
  });

  test('shows what it holds when it is drained while it builds', () => {
    run(5);
    aired = [];
    pipe.drain();
    run(6);
    expect(seen().slice(0, 5)).toEqual(['header A', 2, 3, 4, 5]);
    expect(emptied).toBe(1);
  });
});

test.each([
  [30, 5],
  [10, 5],
  [30, 20],
])(
  'a delay of %s s is lowered to %s s, and never to less than half of that, however rarely key frames come',
  (from, to) => {
    for (const waitSec of secondsFrom(0, 8)) {
      pipe = build();
      programTime = 0;
      const watch = (seconds: number) => run(seconds, { groupMs: 8000 });
      watch(8 + waitSec);
      pipe.setTarget(from);
      watch(from + 16);
      aired = [];
      pipe.setTarget(to, { jumpCutConfirmed: true });
      watch(1);
      const { phase, activeSec } = pipe.state();
      expect([phase, seen().includes(CARD)]).toEqual(['live', false]);
      expect(activeSec).toBeGreaterThanOrEqual(to / 2);
      expect(activeSec).toBeLessThanOrEqual(Math.min(from, to + 8));
      // Viewers already see the program about as late as the new delay asks, so they must not see the card.
      pipe.setTarget(Math.max(to, activeSec - 1));
      watch(16);
      expect(seen()).not.toContain(CARD);
    }
  },
);

describe('limits and failures', () => {
  test.each([
    [5000, { ok: true, targetSec: 3600, clamped: true }],
    [29.5, { ok: true, targetSec: 30, clamped: false }],
    [-3, { ok: true, targetSec: 0, clamped: false }],
    [Number.NaN, { ok: true, targetSec: 0, clamped: false }],
  ])('a target of %s s is brought into range', (sec, verdict) => {
    expect(pipe.setTarget(sec)).toMatchObject(verdict);
  });

  test('a delay without a card to cover its build is refused', () => {
    pipe = build({ cardTags: [] });
    expect(pipe.setTarget(30)).toEqual({ ok: false, targetSec: 0, clamped: false, reason: 'no-card' });
    run(1);
    expect(seen()).toEqual([0]);
  });

  test.each([
    ['is full', { maxBytes: 3000 }, 'spool-full'],
    ['fails', undefined, 'spool-write: disk gone'],
  ])('a spool that %s ends the delay, not the program', (_name, limit, reason) => {
    const spool = new MemoryDelaySpool(limit);
    pipe = build({ spool });
    pipe.setTarget(30);
    run(1);
    if (!limit) {
      vi.spyOn(spool, 'append').mockImplementation(() => {
        throw new Error('disk gone');
      });
    }
    run(9);
    expect(pipe.state()).toMatchObject({ phase: 'off', targetSec: 0, unavailableReason: reason });
    expect(aired.at(-1)?.mark).toBe(9);
  });

  test('a stopped pipe refuses everything', () => {
    pipe.setTarget(30);
    pipe.stop();
    aired = [];
    run(3);
    expect(aired).toEqual([]);
    const reasons = [pipe.setTarget(1), pipe.drain(), pipe.cutNow(), pipe.appendCardTags(clip(1))].map(
      (it) => it.reason,
    );
    expect(reasons).toEqual(['stopped', 'stopped', 'stopped', 'stopped']);
    expect(emptied).toBe(0);
  });
});

describe('the card', () => {
  test('loops in its own timing and gives way to a clip that was handed in, at the end of a round', () => {
    expect(pipe.appendCardTags(clip(SEGMENT))).toEqual({ ok: false, reason: 'card-not-on-air', pending: 0 });
    pipe.setTarget(30);
    expect(pipe.setCardTags(clip(SEGMENT))).toEqual({ ok: false, reason: 'card-on-air' });
    run(1);
    expect(pipe.appendCardTags([])).toMatchObject({ reason: 'no-tags' });
    const replies = secondsFrom(0, 5).map(() => pipe.appendCardTags(clip(SEGMENT), { countdown: true }));
    expect(replies.at(-1)).toEqual({ ok: false, reason: 'append-queue-full', pending: 4 });
    expect(pipe.state().countdownOnAir).toBe(false);
    run(3);
    const rounds = aired.filter(({ isKeyframe }) => isKeyframe).map(({ mark: shown, timestamp }) => [shown, timestamp]);
    expect(rounds.join(' ')).toBe(`${CARD},0 ${SEGMENT},1000 ${SEGMENT},2000 ${SEGMENT},3000`);
    expect(pipe.state().countdownOnAir).toBe(true);
  });

  test('gives way to the countdown in the last minute', () => {
    pipe = build({ countdownTags: clip(COUNTDOWN) });
    pipe.setTarget(90);
    run(29);
    expect(seen()).toEqual([CARD]);
    run(5);
    expect(seen()).toEqual([CARD, COUNTDOWN]);
  });

  test.each([
    ['the countdown that comes with it', 30],
    ['a countdown that was handed in', 90],
  ])('plays %s from the point that shows the seconds that are left', (_, targetSec) => {
    // Each picture of the countdown is marked with the number of seconds that are left.
    const countdown = secondsFrom(0, 60).map((at) => tag('video', at * 1000, picture(at % 2 === 0, 60 - at)));
    pipe = build({ countdownTags: targetSec === 30 ? countdown : [] });
    pipe.setTarget(targetSec);
    run(targetSec - 25);
    if (targetSec > 60) pipe.appendCardTags(countdown, { countdown: true, leftSec: 60 });
    run(5);
    const shown = Number(aired.at(-1)?.mark);
    expect(Math.abs(shown - pipe.state().resumeInSec)).toBeLessThanOrEqual(2);
  });

  test('that plays for long makes a countdown skip the parts whose time has passed', () => {
    pipe = build({ cardTags: secondsFrom(0, 75).map((at) => tag('video', at * 1000, picture(at === 0, CARD))) });
    pipe.setTarget(100);
    // Adds each part of the countdown shortly before viewers have to see it.
    for (let leftSec = 90; leftSec > 0; leftSec -= 10) {
      const part = secondsFrom(0, 10).map((at) => tag('video', at * 1000, picture(at % 2 === 0, leftSec - at)));
      expect(pipe.appendCardTags(part, { countdown: true, leftSec })).toMatchObject({ ok: true });
      run(10);
    }
    const shown = Number(aired.at(-1)?.mark);
    expect(Math.abs(shown - pipe.state().resumeInSec)).toBeLessThanOrEqual(2);
  });
});

test('after a lost chunk viewers go on at once with the next key frame that is left', () => {
  class LossySpool extends MemoryDelaySpool {
    override readInto(ms: number): FlvTag[] {
      const tags = super.readInto(ms);
      // The key frame at 6 seconds is lost, so viewers can go on only with the key frame at 8 seconds.
      return tags.filter(({ timestamp }) => timestamp < 4500 || timestamp >= 6500);
    }
  }
  pipe = build({ spool: new LossySpool() });
  pipe.push(tag('video', 0, HEADER_A));
  pipe.setTarget(10);
  run(11);
  aired = [];
  run(8);
  const program = aired.filter(({ mark }) => typeof mark === 'number');
  const isSmeared = program.some(
    ({ mark, isKeyframe }, at) => !isKeyframe && Number(mark) - Number(program[at - 1]?.mark) > 1,
  );
  expect(isSmeared).toBe(false);
  expect(Math.max(...program.map(({ at }, index) => at - (program[index - 1]?.at ?? at)))).toBeLessThan(300);
  expect(program.map(({ mark }) => mark)).toContain(8);
});

test('a program that is held back goes on from a key frame, with its headers', () => {
  pipe.push(tag('video', 0, HEADER_A));
  run(1);
  pipe.holdBack(true);
  aired = [];
  run(1);
  expect(aired).toEqual([]);
  run(1);
  pipe.holdBack(false);
  run(2);
  expect(aired.slice(0, 2)).toMatchObject([{ mark: 'header A' }, { mark: 4, isKeyframe: true }]);
});

/*
 * Plays simulated feeds against a policy on a clock of its own and compares the list of switches.
 * In each tick, `play` lets the test give orders, builds one sample per slot, asks for a decision
 * and makes it the active slot. The policy remembers earlier ticks, so each run needs a new one
 * and must go through time in order. Expected texts hold the time since the start, the reason and
 * the new slot.
 */
import { describe, expect, test } from 'vitest';
import { FALLBACK, SourcePolicy, type SourcePolicyConfig } from './source-policy.ts';
import { SwitchDecider } from './switch-decider.ts';

const timing = {
  failoverDebounceMs: 500,
  failbackHysteresisMs: 8000,
  bothDarkMs: 2000,
  darkFallMs: 1500,
  liveRiseMs: 800,
};
const START = 1_000_000;
/**
 * Decisions fall on multiples of 250, so expected times are rounded up to the next one. A slot
 * that sends from 5000 and must be steady for 800 ms is taken at 6000, not at 5800.
 */
const TICK_MS = 250;

/** When each source sends, in seconds. "0-10 20-" means the first ten seconds, and again from second 20 on. */
type Feeds = Record<string, string>;

/** Asks `SourcePolicy` every 250 ms and obeys at once. Returns each switch, such as "13000 mobile_unhealthy B". */
function play(policy: SourcePolicy, feeds: Feeds, untilMs: number, during?: (at: number) => void): string[] {
  const changes: string[] = [];
  for (let at = 0; at <= untilMs; at += TICK_MS) {
    // Runs before the decision, so an order given at 10000 can already show in a switch at 10000.
    during?.(at);
    const samples = Object.entries(feeds).map(([slot, spans]) => [slot, sampleAt(spans, at)]);
    const before = policy.active;
    // Without a pending switch the active slot stands in, and nothing is added to the list.
    const { pendingSwitchTo = policy.active, reason } = policy.evaluate(START + at, Object.fromEntries(samples));
    if (pendingSwitchTo !== before) changes.push(`${at} ${reason} ${pendingSwitchTo}`);
    policy.active = pendingSwitchTo;
  }
  return changes;
}

/**
 * An open end becomes `Infinity`, and "-" alone begins at `Infinity`, so such a slot never sends.
 * In a gap the sample stays, with the end of the last span as its last tag: "0-10 20-" at second
 * 13 gives second 10. Before the first span there is no sample.
 */
function sampleAt(spans: string, at: number) {
  const times = spans.split(' ').map((span) => span.split('-').map((seconds) => Number(seconds || Infinity) * 1000));
  const [from = Infinity, to = Infinity] = times.findLast(([begin = Infinity]) => begin <= at) ?? [];
  return from > at ? undefined : { lastTagAt: START + Math.min(to, at), bitrateKbps: 0, keyframeIntervalMs: 2000 };
}

/**
 * `config` is laid over `timing`, so a case names only what differs.
 */
interface Case {
  name: string;
  config?: Partial<SourcePolicyConfig>;
  feeds: Feeds;
  changes: string[];
}

const cases: Case[] = [
  {
    name: 'the program leaves a silent slot about 3 s after its last tag and returns after 8 steady seconds',
    feeds: { A: '0-10 20-', B: '0-' },
    changes: ['0 cold_start A', '13000 mobile_unhealthy B', '28000 mobile_recovered A'],
  },
  {
    name: 'the card comes about 5 s after the last tag of all and leaves with the first steady picture',
    feeds: { A: '0-10 30-', B: '20-' },
    changes: ['0 cold_start A', '15000 both_dark FB', '21000 recover_to_desktop B', '38000 mobile_recovered A'],
  },
  {
    name: 'the last data of a lost slot, which come late and all at once, do not take the card away',
    feeds: { A: '0-10 20-20.1 30-' },
    changes: ['0 cold_start A', '15000 both_dark FB', '31000 recover_to_mobile A'],
  },
  {
    name: 'a gap of less than 3 s changes nothing, however often it comes',
    feeds: { A: '0-10 12.5-13 15.5-', B: '0-' },
    changes: ['0 cold_start A'],
  },
  {
    name: 'the program does not return to a slot that comes and goes',
    feeds: { A: '0-1 6-12 14-20 22-28', B: '0-' },
    changes: ['0 cold_start A', '4000 mobile_unhealthy B'],
  },
  {
    name: 'the priority orders the slots but shuts none out',
    config: { priority: ['A'] },
    feeds: { A: '-', D: '0-', C: '0-' },
    changes: ['0 cold_start C'],
  },
  {
    name: 'a pinned slot is taken when it is steady for 800 ms, below the top slot and without automatic return',
    config: { manualActive: 'B', autoPreemptOnRecovery: false },
    feeds: { A: '0-', B: '5-10' },
    changes: ['0 cold_start A', '6000 manual_promote B', '13000 mobile_unhealthy A'],
  },
  {
    name: 'a pinned slot that never sends keeps the program from returning to the top slot',
    config: { manualActive: 'C' },
    feeds: { A: '0-1 10-', B: '0-' },
    changes: ['0 cold_start A', '4000 failover B'],
  },
  {
    name: 'the streamer can keep the program from returning by itself',
    config: { autoPreemptOnRecovery: false },
    feeds: { A: '0-1 10-', B: '0-30' },
    changes: ['0 cold_start A', '4000 mobile_unhealthy B', '33000 failover A'],
  },
  { name: 'nothing is shown before the first picture', feeds: { A: '-', B: '-' }, changes: [] },
];

test.each(cases)('$name', ({ config, feeds, changes }) => {
  // 45 seconds leave time after the last expected switch, at 38000, to notice one that shouldn't
  // come.
  expect(play(new SourcePolicy({ ...timing, ...config }), feeds, 45_000)).toEqual(changes);
});

describe('the caller’s orders', () => {
  test('a slot that was ended on purpose does not take the program back, but can be pinned', () => {
    const policy = new SourcePolicy(timing);
    // Slot A sends steadily from second 6 and could otherwise return at 14000. The pin at 25000
    // works at once, because A has been steady for long.
    const changes = play(policy, { A: '0-1 6-', B: '0-' }, 30_000, (at) => {
      if (at === 1000) policy.markEnded('A', 'graceful');
      if (at === 25_000) policy.setManualActive('A');
    });
    expect(changes).toEqual(['0 cold_start A', '4000 mobile_unhealthy B', '25000 manual_promote A']);
  });

  test('a slot known to be gone counts as live only after it has sent steadily again', () => {
    const policy = new SourcePolicy(timing);
    // The feed of A never pauses, so only the order at 2000 makes it count as gone. 800 steady
    // milliseconds later would be 2800, which the next tick turns into 3000.
    const changes = play(policy, { A: '0-' }, 5000, (at) => {
      if (at !== 2000) return;
      policy.markAbsent('A');
      policy.active = FALLBACK;
    });
    expect(changes).toEqual(['0 cold_start A', '3000 recover_to_mobile A']);
  });

  test('a new order counts from the next decision, an empty one is ignored', () => {
    const policy = new SourcePolicy(timing);
    // B has been steady since 0, longer than the 8 seconds it needs, so it takes over in the same
    // tick. The empty order at 15000 must not bring A back.
    const changes = play(policy, { A: '0-', B: '0-' }, 20_000, (at) => {
      if (at === 10_000) policy.setPriority(['B', 'A']);
      if (at === 15_000) policy.setPriority([]);
    });
    expect(changes).toEqual(['0 cold_start A', '10000 mobile_recovered B']);
  });

  // A sends until 1000 and is left at 4000. A stall of 2000 moves that to 6000, while 0 and `NaN`
  // move nothing.
  test.each([
    [0, '4000 mobile_unhealthy B'],
    [Number.NaN, '4000 mobile_unhealthy B'],
    [2000, '6000 mobile_unhealthy B'],
  ])('a stall of %s ms hides a dead source for just as long', (stallMs, change) => {
    const policy = new SourcePolicy(timing);
    const changes = play(policy, { A: '0-1', B: '0-' }, 8000, (at) => {
      if (at === 3000) policy.forgiveStall(stallMs);
    });
    expect(changes).toEqual(['0 cold_start A', change]);
  });
});

// The priority, the pin and the ban on automatic return all speak for B here. Even so, A takes
// over after 8 steady seconds, at 5000 + 8000 = 13000.
test('the decider for two slots prefers A, whatever priority or pin it is given', () => {
  const decider = new SwitchDecider({ ...timing, priority: ['B'], manualActive: 'B', autoPreemptOnRecovery: false });
  const changes = play(decider, { A: '5-', B: '0-' }, 20_000);
  expect(changes).toEqual(['0 cold_start B', '13000 mobile_recovered A']);
});

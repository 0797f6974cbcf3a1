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
const TICK_MS = 250;

/** From when to when a slot sends, in ms. */
type Feeds = Record<string, [from: number, to: number][]>;
type Step = [at: number, reason: string, to: string];

/** Lets the slots send, asks every 250 ms and commits each answer at once; what was decided and when. */
function play(policy: SourcePolicy, feeds: Feeds, untilMs: number, during?: (at: number) => void): Step[] {
  const steps: Step[] = [];
  for (let at = 0; at <= untilMs; at += TICK_MS) {
    during?.(at);
    const samples = Object.entries(feeds).map(([slot, spans]) => [slot, sampleAt(spans, at)]);
    const before = policy.active;
    const { pendingSwitchTo = policy.active, reason } = policy.evaluate(START + at, Object.fromEntries(samples));
    if (pendingSwitchTo !== undefined && pendingSwitchTo !== before) steps.push([at, reason, pendingSwitchTo]);
    policy.active = pendingSwitchTo;
  }
  return steps;
}

function sampleAt(spans: [number, number][], at: number) {
  const begun = spans.filter(([from]) => from <= at).at(-1);
  if (!begun) return undefined;
  return { lastTagAt: START + Math.min(begun[1], at), bitrateKbps: 0, keyframeIntervalMs: 2000 };
}

const ALWAYS: [number, number][] = [[0, Infinity]];

interface Case {
  name: string;
  config?: Partial<SourcePolicyConfig>;
  feeds: Feeds;
  steps: Step[];
}

const cases: Case[] = [
  {
    name: 'the program leaves a silent slot about 3 s after its last tag and returns after 8 steady seconds',
    feeds: {
      A: [
        [0, 10_000],
        [20_000, Infinity],
      ],
      B: ALWAYS,
    },
    steps: [
      [0, 'cold_start', 'A'],
      [13_000, 'mobile_unhealthy', 'B'],
      [28_000, 'mobile_recovered', 'A'],
    ],
  },
  {
    name: 'the card comes about 5 s after the last tag of all and leaves with the first steady picture',
    feeds: {
      A: [
        [0, 10_000],
        [30_000, Infinity],
      ],
      B: [[20_000, Infinity]],
    },
    steps: [
      [0, 'cold_start', 'A'],
      [15_000, 'both_dark', FALLBACK],
      [21_000, 'recover_to_desktop', 'B'],
      [38_000, 'mobile_recovered', 'A'],
    ],
  },
  {
    name: 'a gap of less than 3 s changes nothing, however often it comes',
    feeds: {
      A: [
        [0, 10_000],
        [12_500, 13_000],
        [15_500, Infinity],
      ],
      B: ALWAYS,
    },
    steps: [[0, 'cold_start', 'A']],
  },
  {
    name: 'a slot that comes and goes is not returned to',
    feeds: {
      A: [
        [0, 1000],
        [6000, 12_000],
        [14_000, 20_000],
        [22_000, 28_000],
      ],
      B: ALWAYS,
    },
    steps: [
      [0, 'cold_start', 'A'],
      [4000, 'mobile_unhealthy', 'B'],
    ],
  },
  {
    name: 'the priority orders the slots but shuts none out',
    config: { priority: ['A'] },
    feeds: { A: [], D: ALWAYS, C: ALWAYS },
    steps: [[0, 'cold_start', 'C']],
  },
  {
    name: 'a pinned slot is taken when it is steady for 800 ms, below the top slot and without automatic return',
    config: { manualActive: 'B', autoPreemptOnRecovery: false },
    feeds: { A: ALWAYS, B: [[5000, 10_000]] },
    steps: [
      [0, 'cold_start', 'A'],
      [6000, 'manual_promote', 'B'],
      [13_000, 'mobile_unhealthy', 'A'],
    ],
  },
  {
    name: 'a pinned slot that never sends keeps the program from returning to the top slot',
    config: { manualActive: 'C' },
    feeds: {
      A: [
        [0, 1000],
        [10_000, Infinity],
      ],
      B: ALWAYS,
    },
    steps: [
      [0, 'cold_start', 'A'],
      [4000, 'failover', 'B'],
    ],
  },
  {
    name: 'the streamer can keep the program from returning by itself',
    config: { autoPreemptOnRecovery: false },
    feeds: {
      A: [
        [0, 1000],
        [10_000, Infinity],
      ],
      B: [[0, 30_000]],
    },
    steps: [
      [0, 'cold_start', 'A'],
      [4000, 'mobile_unhealthy', 'B'],
      [33_000, 'failover', 'A'],
    ],
  },
  { name: 'nothing is shown before the first picture', feeds: { A: [], B: [] }, steps: [] },
];

test.each(cases)('$name', ({ config, feeds, steps }) => {
  expect(play(new SourcePolicy({ ...timing, ...config }), feeds, 45_000)).toEqual(steps);
});

describe('what the owner tells', () => {
  test('a slot that was ended on purpose does not take the program back, but can be pinned', () => {
    const policy = new SourcePolicy(timing);
    const steps = play(
      policy,
      {
        A: [
          [0, 1000],
          [6000, Infinity],
        ],
        B: ALWAYS,
      },
      30_000,
      (at) => {
        if (at === 1000) policy.markEnded('A', 'graceful');
        if (at === 25_000) policy.setManualActive('A');
      },
    );
    expect(steps.slice(1)).toEqual([
      [4000, 'mobile_unhealthy', 'B'],
      [25_000, 'manual_promote', 'A'],
    ]);
  });

  test('a slot known to be gone has to prove itself again, however fresh its last sample is', () => {
    const policy = new SourcePolicy(timing);
    const steps = play(policy, { A: ALWAYS }, 5000, (at) => {
      if (at !== 2000) return;
      policy.markAbsent('A');
      policy.active = FALLBACK;
    });
    expect(steps).toEqual([
      [0, 'cold_start', 'A'],
      [3000, 'recover_to_mobile', 'A'],
    ]);
  });

  test('a new order counts from the next decision, an empty one is ignored', () => {
    const policy = new SourcePolicy(timing);
    const steps = play(policy, { A: ALWAYS, B: ALWAYS }, 20_000, (at) => {
      if (at === 10_000) policy.setPriority(['B', 'A']);
      if (at === 15_000) policy.setPriority([]);
    });
    expect(steps).toEqual([
      [0, 'cold_start', 'A'],
      [10_000, 'mobile_recovered', 'B'],
    ]);
  });

  test('a stall is held against nobody, and hides a dead source only for its own length', () => {
    const silentFor = (stallMs: number): Step[] => {
      const policy = new SourcePolicy(timing);
      const feeds: Feeds = { A: [[0, 1000]], B: ALWAYS };
      return play(policy, feeds, 8000, (at) => {
        if (at === 3000) policy.forgiveStall(stallMs);
      }).slice(1);
    };
    expect(silentFor(0)).toEqual([[4000, 'mobile_unhealthy', 'B']]);
    expect(silentFor(Number.NaN)).toEqual(silentFor(0));
    expect(silentFor(2000)).toEqual([[6000, 'mobile_unhealthy', 'B']]);
  });
});

test('the decider for two slots prefers A whatever it is given', () => {
  const decider = new SwitchDecider({ ...timing, priority: ['B'], manualActive: 'B', autoPreemptOnRecovery: false });
  expect(play(decider, { A: [[5000, Infinity]], B: ALWAYS }, 20_000)).toEqual([
    [0, 'cold_start', 'B'],
    [13_000, 'mobile_recovered', 'A'],
  ]);
});

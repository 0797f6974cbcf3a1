import { expect, test } from 'vitest';
import { DEFAULT_PLAN, resolveDestAudioPlans } from './audio-plan.ts';

const buses = ['game', 'mic', 'music'];
const destinations = [{ id: 1 }, { id: 'two' }, { id: 3 }];
const cells = [
  { busId: 'music', outputRef: 'dest:1', included: false },
  { busId: 'mic', outputRef: 'dest:two', included: false },
];

test.each([
  [3, { 1: 1, two: 2, 3: 0 }],
  [2, { 1: 1, two: 0, 3: 0 }],
  [1, { 1: 0, two: 0, 3: 0 }],
  [0, { 1: 0, two: 0, 3: 0 }],
  [2.5, { 1: 0, two: 0, 3: 0 }],
])('with %d audio tracks in the program, no destination gets a missing track', (audioTrackCount, tracks) => {
  const plans = resolveDestAudioPlans({ buses, cells, destinations, audioTrackCount });
  expect(Object.fromEntries([...plans].map(([id, { trackIndex }]) => [id, trackIndex]))).toEqual(tracks);
});

test.each([[undefined], [[]], [{ not: 'a list' }]])(
  'with the buses %j every destination gets the full mix',
  (noBuses) => {
    const plans = resolveDestAudioPlans({ buses: noBuses, cells, destinations, audioTrackCount: 6 });
    expect([...plans.values()]).toEqual([DEFAULT_PLAN, DEFAULT_PLAN, DEFAULT_PLAN]);
  },
);

import { expect, test } from 'vitest';
import { decideBrb } from './auto-brb.ts';

const ready = { brbEnabled: true, brbSceneId: 7 };

test.each([
  ['a short gap keeps the live scene', 'live', false, 3999, {}, 'live'],
  ['a long gap brings the break scene', 'live', false, 4000, {}, 'brb'],
  ['a healthy source keeps the live scene', 'live', true, 1e9, {}, 'live'],
  ['a source just back keeps the break scene', 'brb', true, 1999, {}, 'brb'],
  ['a source that stays back ends the break scene', 'brb', true, 2000, {}, 'live'],
  ['without a source the break scene stays', 'brb', false, 1e9, {}, 'brb'],
  ['an unknown scene counts as the live scene', 'intro', false, 4000, {}, 'brb'],
  ['timing can be set', 'live', false, undefined, { enterMs: 0 }, 'brb'],
  ['timing that is no number is ignored', 'live', false, 200, { enterMs: '100' }, 'live'],
])('%s', (_name, current, activeHealthy, sinceMs, timing, target) => {
  const before = current === 'brb' ? 'brb' : 'live';
  const decision = decideBrb({ ...ready, current, activeHealthy, sinceMs }, timing);
  expect(decision).toEqual({ target, changed: target !== before });
});

test.each([
  ['switched off', { brbEnabled: false, brbSceneId: 7 }, 'live'],
  ['without a scene', { brbEnabled: true, brbSceneId: null }, 'live'],
  ['with scene 0', { brbEnabled: true, brbSceneId: 0 }, 'brb'],
])('%s, a program left on the break scene goes to %s', (_name, settings, target) => {
  const state = { ...settings, current: 'brb', activeHealthy: false, sinceMs: 10_000 };
  expect(decideBrb(state)).toEqual({ target, changed: target === 'live' });
});

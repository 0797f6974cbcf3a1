import { expect, test } from 'vitest';
import { normalizeProjectionPatch, PROJECTION_DEFAULTS, projectionIsOn, resolveProjections } from './projections.ts';

const STORED = JSON.stringify({
  goLive: 1,
  roleSync: 'true',
  levels: 'TRUE',
  clips: 'All',
  events: ['follow:new', 'follow:new', 'follow:old', 'chat:action:ban', 7, 'sub:gift'],
  unknown: true,
});

test('a stored switch is on only if its value clearly says so', () => {
  const on = { goLive: true, roleSync: true, events: ['follow:new', 'sub:gift'] };
  expect(resolveProjections(STORED)).toEqual({ ...PROJECTION_DEFAULTS, ...on });
});

test.each([undefined, null, '', '{', '[]', '7', '"x"', 'null', ['goLive'], true])(
  'with %j stored, every switch is off',
  (stored) => {
    expect(resolveProjections(stored)).toEqual(PROJECTION_DEFAULTS);
  },
);

test('a patch has only the switches that were sent, and lists the keys that are no switches', () => {
  const patch = JSON.parse('{"goLive":"true","GoLive":true,"__proto__":1,"clips":"none"}');
  expect(normalizeProjectionPatch(patch)).toEqual({
    value: { goLive: true, clips: 'off' },
    dropped: ['GoLive', '__proto__'],
  });
  expect(normalizeProjectionPatch('{"goLive":true}')).toEqual({ value: {}, dropped: [] });
});

test.each([
  [STORED, 'goLive', true],
  [{ goLive: 1 }, 'goLive', false],
  ['{"clips":"mods_only"}', 'clips', true],
  [{ clips: 'off' }, 'clips', false],
  [{ events: ['anything'] }, 'events', true],
  [{ toString: true }, 'toString', false],
])('in %j, %s is on: %s', (projections, key, isOn) => expect(projectionIsOn(projections, key)).toBe(isOn));

import { expect, test } from 'vitest';
import { isLaunchArmDeadlock, shouldArmObsAtLaunch, shouldRetryLaunchArm } from './at-launch.ts';

test('the first reason against a warm start decides', () => {
  const reasons = [
    {},
    { enabled: true, startedHidden: true, studioAlreadyArmed: true },
    { enabled: true, studioAlreadyArmed: true },
    { enabled: true },
  ].map((context) => shouldArmObsAtLaunch(context).reason);
  expect(reasons).toEqual(['opted-out', 'hidden-launch', 'already-armed', 'arm']);
});

test.each<[string | undefined, number]>([
  ['No scenes — import from OBS first', 0],
  ['Stop your current broadcast before starting Studio mode', 0],
  ['obs-ws SetCurrentProgramScene timed out', 2],
  ['OBS is not accepting mutations', 2],
  ['OBS websocket did not come up', 39],
  [undefined, 39],
])('after "%s" the start is tried again %i times', (error, retries) => {
  const result = { ok: false, ...(error && { error }) };
  let attempt = 1;
  while (shouldRetryLaunchArm(result, attempt)) attempt++;
  expect(attempt - 1).toBe(retries);
});

test('a start that succeeded is neither repeated nor a deadlock', () => {
  expect(shouldRetryLaunchArm({ ok: true }, 1)).toBe(false);
  expect(isLaunchArmDeadlock({ ok: true, error: 'timed out' })).toBe(false);
  expect(shouldRetryLaunchArm(undefined, 39)).toBe(true);
});

import { expect, test } from 'vitest';
import { clampDeviceId, isSourceLockedIn } from './env-support.ts';
import type { UncheckedSource } from './scene.ts';

test.each<[UncheckedSource | undefined, { cloud: boolean; desktop: boolean }]>([
  [{ type: 'widget' }, { cloud: false, desktop: false }],
  [{ type: 'music-player' }, { cloud: false, desktop: true }],
  [{ type: 'camera' }, { cloud: false, desktop: false }],
  [
    { type: 'camera', deviceId: '  ' },
    { cloud: false, desktop: false },
  ],
  [
    { type: 'camera', deviceId: 'Cam Link' },
    { cloud: true, desktop: false },
  ],
  [{ type: 'obs-native' }, { cloud: true, desktop: false }],
  [{ type: 'constructor' }, { cloud: true, desktop: false }],
  [undefined, { cloud: true, desktop: false }],
])('%o is locked in %o', (source, locked) => {
  expect({ cloud: isSourceLockedIn(source, 'cloud'), desktop: isSourceLockedIn(source) }).toEqual(locked);
});

test('a device id loses the blanks around it first, and is then cut to the longest length', () => {
  expect(clampDeviceId('\n Cam: 1 ')).toBe('Cam: 1');
  expect(clampDeviceId(` ${'d'.repeat(600)}`)).toBe('d'.repeat(512));
  expect(clampDeviceId(' \n')).toBeUndefined();
  expect(clampDeviceId(5)).toBeUndefined();
});

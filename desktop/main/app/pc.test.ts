import { expect, test, vi } from 'vitest';
import { endFeatures } from './feature.ts';
import { createPc, type PcWorld } from './pc.ts';

test.each([
  ['the streamer quits', false],
  ['Windows ends the session', true],
])('a sign-in just before the end of the app is saved when %s', async (_why, isHurried) => {
  const saveCookies = vi.fn(async () => {});
  await endFeatures([createPc({ session: { saveCookies } } as unknown as PcWorld)], isHurried);
  expect(saveCookies).toHaveBeenCalledOnce();
});

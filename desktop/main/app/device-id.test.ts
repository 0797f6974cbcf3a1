import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createDeviceId } from './device-id.ts';

const without = () => Promise.reject(new Error('no identifier'));

test('a PC gets the same id each time without a saved file, and no two PCs share an id', async () => {
  const [one, again, other] = await Promise.all(
    ['one', 'one', 'other'].map((machine) => createDeviceId('/nowhere', async () => machine)()),
  );
  expect(one).toMatch(/^dsk_[\da-f]{24}$/);
  expect(again).toBe(one);
  expect(other).not.toBe(one);
});

test('a PC without a readable identifier gets a random id, which is saved', async () => {
  const folder = temporaryFolder();
  const path = join(folder, 'device-id.json');
  writeFileSync(path, '{"deviceId":""}');
  const first = await createDeviceId(folder, without)();
  expect(first).toMatch(/^[\da-f-]{36}$/);
  expect(await createDeviceId(folder, async () => ' ')()).toBe(first);
});

test('an id that cannot be saved stays the same until the app ends', async () => {
  const getDeviceId = createDeviceId(join(temporaryFolder(), 'missing'), without);
  expect(await getDeviceId()).toBe(await getDeviceId());
});

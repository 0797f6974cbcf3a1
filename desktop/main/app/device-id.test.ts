import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createDeviceId } from './device-id.ts';

const without = () => Promise.reject(new Error('no identifier'));

test('a PC keeps its id without a saved one, and no two share it', async () => {
  const [one, again, other] = await Promise.all(
    ['one', 'one', 'other'].map((machine) => createDeviceId('/nowhere', async () => machine)()),
  );
  expect(one).toMatch(/^dsk_[\da-f]{24}$/);
  expect(again).toBe(one);
  expect(other).not.toBe(one);
});

test('without an identifier the id is made once and saved', async () => {
  const folder = temporaryFolder();
  const path = join(folder, 'device-id.json');
  writeFileSync(path, '{"deviceId":""}');
  const first = await createDeviceId(folder, without)();
  expect(first).toMatch(/^[\da-f-]{36}$/);
  expect(await createDeviceId(folder, async () => ' ')()).toBe(first);
});

test('an id that cannot be saved holds for the run', async () => {
  const getDeviceId = createDeviceId(join(temporaryFolder(), 'missing'), without);
  expect(await getDeviceId()).toBe(await getDeviceId());
});

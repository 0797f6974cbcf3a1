import { expect, test } from 'vitest';
import { readMachineId } from '#platform/os/machine-id.ts';

test('the app can read the identifier of a Windows PC', async () => {
  expect(await readMachineId()).toMatch(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i);
});

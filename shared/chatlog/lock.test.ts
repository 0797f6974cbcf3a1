import * as fs from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/support/temporary-folder.ts';
import { createSyncLock } from './lock.ts';

let lockPath: string;
beforeEach(() => {
  lockPath = join(temporaryFolder(), 'account', '.sync-lock');
});

const NOW = 1_000_000;
const lease = (pid = 1, now = NOW) => createSyncLock({ lockPath, fs, pid, now: () => now });

test('one program holds the lease at a time, and only that program can renew it', () => {
  const [first, second] = [lease(), lease(2)];
  expect([first.renew(), first.acquire(), first.acquire(), second.acquire(), second.renew()]).toEqual([
    false,
    true,
    false,
    false,
    false,
  ]);
  expect(fs.readFileSync(lockPath, 'utf8')).toBe('{"pid":1,"heartbeat":1000000}');
  first.release();
  first.release();
  expect([first.held(), second.acquire(), second.held()]).toEqual([false, true, true]);
});

test.each([
  ['{"pid":9,"heartbeat":940001}', false],
  ['{"pid":9,"heartbeat":940000}', true],
  ['{"pid":9,"heartbeat":1059999}', false],
  ['{"pid":9,"heartbeat":0}', true],
  ['{"pid":9,"hea', true],
])('another program takes over the lease %s: %s', (left, isTaken) => {
  lease().acquire();
  fs.writeFileSync(lockPath, left);
  expect(lease(2).acquire()).toBe(isTaken);
});

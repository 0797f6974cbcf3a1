import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { ApiFetch } from '#protocol/api-result.ts';
import { startService, type Service } from '../../../dev/service/service.ts';
import { apiFetchTo } from '../../../test/support/api-fetch.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createAccount } from '../app/account.ts';
import { createKeeper } from './keeper.ts';

let service: Service;
let appDataDir: string;
beforeEach(async () => {
  service = await startService();
  onTestFinished(() => service.close());
  appDataDir = temporaryFolder();
  service.state.chat = [channel('me', 2500)];
});

const channel = (channelId: string, count: number) => ({
  platform: 'twitch',
  channelId,
  basis: 'owner',
  rows: Array.from({ length: count }, (_, index) => {
    const [messageId, viewerId] = [`${channelId}-${index}`, `${index % 7}`];
    return { messageId, viewerId, viewerName: '', text: `Message ${index}`, kind: 'msg', meta: {}, ts: 1e12 + index };
  }),
});

/** `before` runs before each answer reaches the keeper. */
function open(before: (path: string) => unknown = () => {}) {
  const toService = apiFetchTo(service.url);
  const apiFetch: ApiFetch = async (path) => {
    const answer = await toService(path);
    await before(path);
    return answer;
  };
  return createKeeper({ ...createAccount(toService), apiFetch, appDataDir });
}

const ME = { platform: 'twitch', channelId: 'me' };

test('keeps the chat of each account apart', async () => {
  const keeper = open();
  expect(await keeper.runChatlogSync('manual')).toEqual({
    channels: 1,
    ok: 1,
    errors: 0,
    accessEnded: 0,
    written: 2500,
  });
  expect(await keeper.search({ ...ME, q: 'MESSAGE 249', viewerId: '4', limit: 2 })).toMatchObject({
    ok: true,
    rows: [{ messageId: 'me-2496' }, { messageId: 'me-249' }],
  });
  expect(await keeper.status(ME)).toMatchObject({ ok: true, cursor: 1e12 + 2499, basis: 'owner', gaps: [] });

  service.state.account = { id: 'other' };
  service.state.chat = [];
  expect(await keeper.search(ME)).toEqual({ ok: true, rows: [] });
  expect(await keeper.runChatlogSync('manual')).toEqual({ channels: 0 });
  service.state.signInRequired = true;
  expect(await keeper.search(ME)).toEqual({ ok: false, rows: [] });
  expect(await keeper.status(ME)).toEqual({ ok: false });
  expect(await keeper.runChatlogSync('manual')).toEqual({ skipped: true, reason: 'no-account' });
});

test('an account that signs in during a run gets nothing into the archive of the one before', async () => {
  const keeper = open((path) => {
    if (path.includes('since=0')) service.state.account = { id: 'other' };
  });
  expect(await keeper.runChatlogSync('manual')).toMatchObject({ errors: 1, written: 0 });
  service.state.account = { id: 'demo-streamer' };
  expect(await keeper.search(ME)).toEqual({ ok: true, rows: [] });
});

test('one run at a time, and none while another program holds the lease', async () => {
  const other = open();
  const meanwhile: unknown[] = [];
  const keeper = open(async (path) => {
    if (path.includes('/export')) meanwhile.push(await other.runChatlogSync('focus'));
  });
  const runs = await Promise.all([keeper.runChatlogSync('startup'), keeper.runChatlogSync('focus')]);
  expect(runs).toEqual(expect.arrayContaining([{ skipped: true }, expect.objectContaining({ ok: 1 })]));
  expect(meanwhile[0]).toEqual({ skipped: true, reason: 'leased-elsewhere' });
  expect(await other.runChatlogSync('focus')).toMatchObject({ ok: 1, written: 0 });
});

test('a lease from the future holds nobody up', async () => {
  const keeper = open();
  await keeper.runChatlogSync('startup');
  const lockPath = join(appDataDir, 'Vesk/chatlog/demo-streamer/.sync-lock');
  const leaveFor = (ms: number) => writeFileSync(lockPath, JSON.stringify({ pid: 1, heartbeat: Date.now() + ms }));
  leaveFor(30_000);
  expect(await keeper.runChatlogSync('interval')).toEqual({ skipped: true, reason: 'leased-elsewhere' });
  leaveFor(3_600_000);
  expect(await keeper.runChatlogSync('interval')).toMatchObject({ ok: 1 });
});

test('a run whose lease was taken over while it slept leaves the lease and the rows to the other', async () => {
  const lockPath = join(appDataDir, 'Vesk/chatlog/demo-streamer/.sync-lock');
  const theirs = JSON.stringify({ pid: 1, heartbeat: Date.now() });
  const keeper = open((path) => path.includes('/export') && writeFileSync(lockPath, theirs));
  expect(await keeper.runChatlogSync('interval')).toMatchObject({ errors: 1, written: 0 });
  expect(readFileSync(lockPath, 'utf8')).toBe(theirs);
});

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { ApiFetch } from '#protocol/api-result.ts';
import { startService, type Service } from '../../../dev/service/service.ts';
import { apiFetchTo } from '../../../test/support/api-fetch.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createAccount } from '../app/account.ts';
import { createArchiver } from './archiver.ts';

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

/** `before` is called before each answer of the service reaches the archiver. */
function open(before: (path: string) => unknown = () => {}) {
  const toService = apiFetchTo(service.url);
  const apiFetch: ApiFetch = async (path) => {
    const answer = await toService(path);
    await before(path);
    return answer;
  };
  return createArchiver({ ...createAccount(toService), apiFetch, appDataDir });
}

const ME = { platform: 'twitch', channelId: 'me' };

test('keeps the chat of each account apart', async () => {
  const archiver = open();
  expect(await archiver.runChatlogSync('manual')).toEqual({
    channels: 1,
    ok: 1,
    errors: 0,
    accessEnded: 0,
    written: 2500,
  });
  expect(await archiver.search({ ...ME, q: 'MESSAGE 249', viewerId: '4', limit: 2 })).toMatchObject({
    ok: true,
    rows: [{ messageId: 'me-2496' }, { messageId: 'me-249' }],
  });
  expect(await archiver.status(ME)).toMatchObject({ ok: true, cursor: 1e12 + 2499, basis: 'owner', gaps: [] });

  service.state.account = { id: 'other' };
  service.state.chat = [];
  expect(await archiver.search(ME)).toEqual({ ok: true, rows: [] });
  expect(await archiver.runChatlogSync('manual')).toEqual({ channels: 0 });
  service.state.signInRequired = true;
  expect(await archiver.search(ME)).toEqual({ ok: false, rows: [] });
  expect(await archiver.status(ME)).toEqual({ ok: false });
  expect(await archiver.runChatlogSync('manual')).toEqual({ skipped: true, reason: 'no-account' });
});

test('if another account signs in during a run, its chat does not get into the first account’s archive', async () => {
  const archiver = open((path) => {
    if (path.includes('since=0')) service.state.account = { id: 'other' };
  });
  expect(await archiver.runChatlogSync('manual')).toMatchObject({ errors: 1, written: 0 });
  service.state.account = { id: 'demo-streamer' };
  expect(await archiver.search(ME)).toEqual({ ok: true, rows: [] });
});

test('one run at a time, and none while another program holds the lease', async () => {
  const other = open();
  const meanwhile: unknown[] = [];
  const archiver = open(async (path) => {
    if (path.includes('/export')) meanwhile.push(await other.runChatlogSync('focus'));
  });
  const runs = await Promise.all([archiver.runChatlogSync('startup'), archiver.runChatlogSync('focus')]);
  expect(runs).toEqual(expect.arrayContaining([{ skipped: true }, expect.objectContaining({ ok: 1 })]));
  expect(meanwhile[0]).toEqual({ skipped: true, reason: 'leased-elsewhere' });
  expect(await other.runChatlogSync('focus')).toMatchObject({ ok: 1, written: 0 });
});

test('a lease from the far future does not stop a run', async () => {
  const archiver = open();
  await archiver.runChatlogSync('startup');
  const lockPath = join(appDataDir, 'Vesk/chatlog/demo-streamer/.sync-lock');
  const leaveFor = (ms: number) => writeFileSync(lockPath, JSON.stringify({ pid: 1, heartbeat: Date.now() + ms }));
  leaveFor(30_000);
  expect(await archiver.runChatlogSync('interval')).toEqual({ skipped: true, reason: 'leased-elsewhere' });
  leaveFor(3_600_000);
  expect(await archiver.runChatlogSync('interval')).toMatchObject({ ok: 1 });
});

test('a run that has lost its lease to another program writes no rows and leaves the lease alone', async () => {
  const lockPath = join(appDataDir, 'Vesk/chatlog/demo-streamer/.sync-lock');
  const theirs = JSON.stringify({ pid: 1, heartbeat: Date.now() });
  const archiver = open((path) => path.includes('/export') && writeFileSync(lockPath, theirs));
  expect(await archiver.runChatlogSync('interval')).toMatchObject({ errors: 1, written: 0 });
  expect(readFileSync(lockPath, 'utf8')).toBe(theirs);
});

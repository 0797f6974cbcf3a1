/*
 * Runs the sync against an archive in a temporary folder, with a scripted service in place of the
 * network. Archives from successive `pull` calls share `root`, so a later one starts from what an
 * earlier one left on disk. `paths` collects the requests of all of them within one test.
 */
import * as fs from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/support/temporary-folder.ts';
import { createArchive, type ArchiveWorld } from './archive.ts';
import { createSync } from './sync.ts';

let root: string;
let paths: string[];
beforeEach(() => {
  root = temporaryFolder();
  paths = [];
});

/**
 * The service answers each request with the next element of `pages`, and repeats the last one. If an element is a
 * number, the service refuses the request with this HTTP status.
 */
function pull(pages: readonly unknown[], own: Partial<ArchiveWorld['fs']> = {}) {
  const archive = createArchive({ root, fs: { ...fs, ...own } });
  // A copy, because `shift` would empty the caller's list, and one test passes the same `pages` to
  // `pull` twice.
  const left = [...pages];
  const apiGet = async (path: string) => {
    paths.push(path);
    const page = left.length > 1 ? left.shift() : left[0];
    if (typeof page !== 'number') return page;
    throw Object.assign(new Error(`http_${page}`), { status: page, body: { reason: 'revoked' } });
  };
  return { archive, ...createSync({ archive, apiGet }) };
}

const page = (ts: number, more: object = {}) => ({ rows: [{ messageId: `${ts}`, ts }], nextSince: ts, ...more });

test('pulls page by page from the cursor, and leaves the rest of a long history for the next run', async () => {
  const { archive, syncChannel } = pull([page(5, { hasMore: true }), page(7)]);
  expect(await syncChannel('twitch', 'me & you')).toEqual({ ok: true, written: 2, pages: 2 });
  expect(paths).toEqual(
    [0, 5].map((since) => `/api/chatlog/export?platform=twitch&channel=me%20%26%20you&since=${since}&limit=1000`),
  );
  expect(archive.getCursor('twitch', 'me & you')).toBe(7);
  // The only page repeats with `hasMore` set, so the limit of 20 pages ends the run. Message 9
  // arrives 20 times but counts as written once.
  expect(await pull([page(9, { hasMore: true })]).syncChannel('twitch', 'me')).toMatchObject({ written: 1, pages: 20 });
});

test('a refused channel keeps its rows and is marked as refused, until it may be pulled again', async () => {
  // Channel a gets message 5 and then the 403, b gets the 500, and the last page is left for the
  // second `syncAll`.
  const { archive, syncAll } = pull([page(5, { hasMore: true }), 403, 500, page(6, { basis: 'owner', oldestTs: 6 })]);
  const channels = ['a', 'b', 'a', '', undefined].map((channelId) => ({ platform: 'twitch', channelId }));
  expect(await syncAll(channels.slice(0, 2))).toEqual({ channels: 2, ok: 0, errors: 1, accessEnded: 1, written: 1 });
  expect(archive.getAccess('twitch', 'a')).toMatchObject({
    accessEndedAt: expect.any(Number),
    accessEndedReason: 'revoked',
  });
  // The entries with an empty or undefined id are skipped before any request and aren't counted.
  expect(await syncAll(channels.slice(2))).toEqual({ channels: 1, ok: 1, errors: 0, accessEnded: 0, written: 1 });
  expect(archive.getAccess('twitch', 'a')).toEqual({ basis: 'owner', accessEndedAt: null, accessEndedReason: null });
  // The cursor stood at 5 and the service's oldest message is now 6, so messages between them may
  // be missing.
  expect(archive.getGaps('twitch', 'a')).toEqual([{ from: 5, to: 6 }]);
});

const full = () => {
  throw new Error('ENOSPC');
};

test.each([
  ['rows', { appendFileSync: full }],
  ['the state', { writeFileSync: full }],
])('while %s can not be written the cursor stays, and the next run pulls all of it again', async (_what, broken) => {
  // `hasMore` announces a second page, so a single request shows that the failure ended the run.
  const pages = [page(5, { hasMore: true }), page(6)];
  expect(await pull(pages, broken).syncChannel('twitch', 'me')).toMatchObject({ ok: false, error: 'ENOSPC' });
  expect(paths).toHaveLength(1);
  const { archive, syncChannel } = pull(pages);
  expect(archive.getCursor('twitch', 'me')).toBe(0);
  await syncChannel('twitch', 'me');
  // Message 5 was fetched in both runs but must be listed once.
  expect(archive.search('twitch', 'me')).toMatchObject([{ ts: 6 }, { ts: 5 }]);
});

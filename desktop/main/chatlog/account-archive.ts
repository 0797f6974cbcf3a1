/** The chat archive of one account, and the pull into it under a lease that a sibling program respects too. */
import * as fs from 'node:fs';
import type { ApiFetch } from '#protocol/api-result.ts';
import { createArchive } from '#shared/chatlog/archive.ts';
import { createSyncLock, readLease } from '#shared/chatlog/lock.ts';
import { joinPath, sharedChatlogRoot } from '#shared/chatlog/paths.ts';
import { createSync } from '#shared/chatlog/sync.ts';
import type { Account } from '../app/account.ts';

export interface ArchiveService extends Pick<Account, 'chatlogAccountId'> {
  readonly apiFetch: ApiFetch;
  /** The folder that all programs share. */
  readonly appDataDir: string;
  readonly now?: () => number;
}

export type AccountArchive = ReturnType<typeof openAccountArchive>;

export function openAccountArchive(accountId: string, service: ArchiveService) {
  const { apiFetch, chatlogAccountId, appDataDir, now = Date.now } = service;
  const root = sharedChatlogRoot(appDataDir, accountId);
  const lockPath = joinPath(root, '.sync-lock');
  const warn = (line: string) => console.warn(line);
  const archive = createArchive({ root, fs, warn });
  const lock = createSyncLock({ lockPath, fs, now, warn });

  /** While the PC slept the lease lapsed, and the sibling may hold it or have given it back by now. */
  const isHolder = () => readLease(fs, lockPath).pid === process.pid;
  const keepLease = () => {
    if (!isHolder()) throw new Error('lease_lost');
    lock.renew();
  };

  const apiGet = async (path: string): Promise<unknown> => {
    keepLease();
    const { ok, status, data } = await apiFetch(path);
    if (!ok && status !== 403) throw new Error(`http_${status}`);
    // What another account was told must not enter this one's archive.
    if ((await chatlogAccountId()) !== accountId) throw new Error('account_changed');
    keepLease();
    if (!ok) throw Object.assign(new Error(`http_${status}`), { status, body: data });
    return data;
  };

  console.log(`[chatlog] using shared root at ${root}`);
  return {
    accountId,
    root,
    archive,
    sync: createSync({ archive, apiGet, log: (line) => console.log(line) }),
    acquireLease: lock.acquire,
    releaseLease() {
      if (isHolder()) lock.release();
    },
  };
}

/**
 * Opens the chat archive of one account. A lock file with a time limit, the lease, keeps other programs of the service
 * on this PC from writing to the archive at the same time.
 */
import * as fs from 'node:fs';
import { discard, whenFree } from '#platform/os/busy-files.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import { createArchive } from '#shared/chatlog/archive.ts';
import { createSyncLock, readLease } from '#shared/chatlog/lock.ts';
import { joinPath, sharedChatlogRoot } from '#shared/chatlog/paths.ts';
import { createSync } from '#shared/chatlog/sync.ts';
import type { Account } from '../app/account.ts';

export interface ArchiveService extends Pick<Account, 'chatlogAccountId'> {
  readonly apiFetch: ApiFetch;
  /** Where programs on Windows keep their data. The chat archive lies there, too. */
  readonly appDataDir: string;
  readonly now?: () => number;
}

/** A lock file from further ahead of the clock was written before the PC's clock was set back, so it is removed. */
const MAX_AHEAD_MS = 60_000;

/** Waits while another program has the file open. The archive has its own thread, so the wait blocks nothing else. */
const patientFs = {
  ...fs,
  readFileSync: (path: string, encoding: 'utf8') => whenFree(() => fs.readFileSync(path, encoding)),
  openSync: (path: string, flags: 'r') => whenFree(() => fs.openSync(path, flags)),
  appendFileSync: (...args: Parameters<typeof fs.appendFileSync>) => whenFree(() => fs.appendFileSync(...args)),
  renameSync: (from: string, to: string) => whenFree(() => fs.renameSync(from, to)),
  rmSync: (...args: Parameters<typeof fs.rmSync>) => whenFree(() => fs.rmSync(...args)),
};

export type AccountArchive = ReturnType<typeof openAccountArchive>;

export function openAccountArchive(accountId: string, service: ArchiveService) {
  const { apiFetch, chatlogAccountId, appDataDir, now = Date.now } = service;
  const chatlogRoot = sharedChatlogRoot(appDataDir, accountId);
  const lockPath = joinPath(chatlogRoot, '.sync-lock');
  const warn = (line: string) => console.warn(line);
  const archive = createArchive({ root: chatlogRoot, fs: patientFs, warn });
  const chatlogLock = createSyncLock({ lockPath, fs: patientFs, now, warn });

  /** The lock runs out while the PC sleeps, and another program may take it then. */
  const isHolder = () => readLease(patientFs, lockPath).pid === process.pid;
  const keepLease = () => {
    if (!isHolder()) throw new Error('lease_lost');
    chatlogLock.renew();
  };

  const apiGet = async (path: string): Promise<unknown> => {
    keepLease();
    const { ok, status, data } = await apiFetch(path);
    if (!ok && status !== 403) throw new Error(`http_${status}`);
    // Somebody else may have signed in meanwhile, and their chat must not get into this archive.
    if ((await chatlogAccountId()) !== accountId) throw new Error('account_changed');
    keepLease();
    if (!ok) throw Object.assign(new Error(`http_${status}`), { status, body: data });
    return data;
  };

  console.log(`[chatlog] using shared root at ${chatlogRoot}`);
  return {
    accountId,
    root: chatlogRoot,
    archive,
    sync: createSync({ archive, apiGet, log: (line) => console.log(line) }),
    acquireLease() {
      if (readLease(patientFs, lockPath).heartbeat - now() > MAX_AHEAD_MS) discard(lockPath);
      return chatlogLock.acquire();
    },
    releaseLease() {
      if (isHolder()) chatlogLock.release();
    },
  };
}

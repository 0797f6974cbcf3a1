/**
 * Reserves an account's chat archive for one program, so that two programs don't fetch the same chat. The reservation
 * ends after a minute unless the program renews it.
 */
import { errorText } from '../error-text.ts';
import { finiteNumber, isRecord, recordOf } from '../outside-data.ts';
import { currentPid } from './process-id.ts';

const TTL_MS = 60_000;

export interface LockFs {
  readonly mkdirSync: (path: string, options: { recursive: true }) => unknown;
  /** With the flag "wx", the write fails if the file already exists. */
  readonly writeFileSync: (path: string, text: string, options?: { flag?: string }) => void;
  readonly readFileSync: (path: string, encoding: 'utf8') => string;
  readonly rmSync: (path: string) => void;
}

export interface LockWorld {
  readonly lockPath: string;
  readonly fs: LockFs;
  readonly pid?: number;
  readonly now?: () => number;
  readonly ttlMs?: number;
  readonly warn?: (line: string) => void;
}

export interface SyncLock {
  readonly acquire: () => boolean;
  readonly renew: () => boolean;
  readonly release: () => void;
  readonly held: () => boolean;
}

export function createSyncLock(world: LockWorld): SyncLock {
  const { lockPath, fs, pid = currentPid(), now = Date.now, ttlMs = TTL_MS, warn = () => {} } = world;
  if (!lockPath) throw new TypeError('createSyncLock: lockPath is required');
  if (!fs) throw new TypeError('createSyncLock: fs is required');
  let isHeld = false;

  const write = (options?: { flag: string }) => {
    fs.writeFileSync(lockPath, JSON.stringify({ pid, heartbeat: now() }), options);
    isHeld = true;
  };

  const overwrite = (failure: string): boolean => {
    try {
      write();
      return true;
    } catch (error) {
      warn(`[chatlog:lock] ${failure}: ${errorText(error)}`);
      return false;
    }
  };

  return {
    acquire() {
      try {
        fs.mkdirSync(lockPath.replace(/[\\/][^\\/]*$/, ''), { recursive: true });
      } catch {
        // Writing the lock file then fails too, and that error is logged.
      }
      try {
        write({ flag: 'wx' });
        return true;
      } catch (error) {
        if (!isRecord(error) || error.code !== 'EEXIST') {
          warn(`[chatlog:lock] acquire error: ${errorText(error)}`);
          return false;
        }
      }
      const { heartbeat } = readLease(fs, lockPath);
      const isAlive = heartbeat !== 0 && now() - heartbeat < ttlMs;
      return !isAlive && overwrite('takeover failed');
    },
    renew: () => isHeld && overwrite('renew failed'),
    release() {
      isHeld = false;
      try {
        fs.rmSync(lockPath);
      } catch {
        // The reservation then ends by itself after a while.
      }
    },
    held: () => isHeld,
  };
}

export interface Lease {
  readonly pid: number;
  /** When the program last wrote to the lock file, in milliseconds since 1970. */
  readonly heartbeat: number;
}

/** Both values are 0 if the lock file is missing or can't be read. */
export function readLease(fs: Pick<LockFs, 'readFileSync'>, lockPath: string): Lease {
  let lease: unknown;
  try {
    lease = JSON.parse(fs.readFileSync(lockPath, 'utf8'));
  } catch {
    lease = undefined;
  }
  const { pid, heartbeat } = recordOf(lease);
  return { pid: finiteNumber(pid) ?? 0, heartbeat: finiteNumber(heartbeat) ?? 0 };
}

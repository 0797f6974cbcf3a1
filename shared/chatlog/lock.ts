/**
 * The lease on an account's archive: only the program that holds the lease may pull chat. A lease that isn't renewed
 * ends by itself.
 */
import { errorText } from '../error-text.ts';
import { finiteNumber, isRecord, recordOf } from '../outside-data.ts';
import { currentPid } from './process-id.ts';

const TTL_MS = 60_000;

/** The functions of Node's `fs` that are needed here. */
export interface LockFs {
  readonly mkdirSync: (path: string, options: { recursive: true }) => unknown;
  /** With the flag "wx", the write fails if the file exists. */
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

  /** Returns whether the lease was written, and logs a failure. */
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
        // Without the folder, the write below fails too and logs the reason.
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
        // The file is already gone, or the lease ends by itself.
      }
    },
    held: () => isHeld,
  };
}

export interface Lease {
  readonly pid: number;
  /** When the holder last renewed the lease, in ms since the epoch. */
  readonly heartbeat: number;
}

/** Both numbers are 0 if nobody holds the lease or its file can't be read. */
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

/**
 * Lets a program reserve an account's chat archive, so that two programs don't fetch the same chat. The reservation
 * ends after a minute unless the program renews it.
 */
import { errorText } from '../error-text.ts';
import { finiteNumber, isRecord, recordOf } from '../outside-data.ts';
import { currentPid } from './process-id.ts';

const TTL_MS = 60_000;

/** The functions of Node's module `fs` that this file uses. */
export interface LockFs {
  readonly mkdirSync: (path: string, options: { recursive: true }) => unknown;
  /** Writes a text to a file. With the flag "wx", the write fails if the file already exists. */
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

  /** Writes this program's claim on the archive into the lock file. If that fails, logs the error and returns false. */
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
        // If the folder for the lock file can't be created, writing the lock file also fails, and that error is logged.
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
        // If the lock file can't be removed, this program's claim in the file ends by itself after a while.
      }
    },
    held: () => isHeld,
  };
}

export interface Lease {
  readonly pid: number;
  /** The time at which the program with the id `pid` last wrote to the lock file, in milliseconds since 1970. */
  readonly heartbeat: number;
}

/**
 * Reads from the lock file which program last reserved the chat archive, and when. Both values are 0 if the lock file
 * is missing or can't be read.
 */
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

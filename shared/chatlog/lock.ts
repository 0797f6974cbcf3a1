/** The lease on an account's archive: only the program that holds it may pull. It lapses when nobody renews it. */
import { errorText } from '../error-text.ts';
import { finiteNumber, isRecord, recordOf } from '../outside-data.ts';
import { currentPid } from './process-id.ts';

const TTL_MS = 60_000;

/** What is used of Node's `fs`. */
export interface LockFs {
  readonly mkdirSync: (path: string, options: { recursive: true }) => unknown;
  /** With the flag "wx" it fails when the file exists. */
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

  /** Answers whether it was written, and logs why not. */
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
        // Then the file can't be created either, which is told below.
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
        // Somebody has removed it, or it lapses by itself.
      }
    },
    held: () => isHeld,
  };
}

export interface Lease {
  readonly pid: number;
  /** When the holder last wrote, in milliseconds since the epoch. */
  readonly heartbeat: number;
}

/** Zeros when nobody holds it or it can't be read. */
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

/** Where a disk spool keeps its chunks: in files, at once or behind the back of the thread that carries the program. */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { errorText } from '#shared/error-text.ts';

export interface ChunkFiles {
  /** Why an earlier chunk could not be written. */
  readonly failure: string | undefined;
  /** Takes a chunk in parts. Throws when it can't. */
  write(file: string, parts: readonly Uint8Array[]): void;
  /** The chunk is due in a moment. */
  readAhead(file: string): void;
  /** Throws when the chunk is gone. */
  read(file: string): Uint8Array;
  /** A file, or the whole folder. Failures are ignored: what stays behind is removed by a later spool. */
  remove(path: string): void;
}

/** Each call waits for the drive. */
export const directFiles: ChunkFiles = {
  failure: undefined,
  write: (file, parts) => writeFileSync(file, Buffer.concat(parts)),
  readAhead: () => {},
  read: readFileSync,
  remove(path) {
    try {
      rmSync(path, { recursive: true, force: true });
    } catch {
      // removed by a later spool
    }
  },
};

/** Ten seconds of a program at 50 Mbit/s. A drive that falls further behind can't hold the delay. */
const MAX_UNWRITTEN_BYTES = 64 * 1024 * 1024;

/** Writes, reads ahead and removes in the background. A chunk that is not written yet is read from memory. */
export class BackgroundFiles implements ChunkFiles {
  failure: string | undefined;
  readonly #unwritten = new Map<string, readonly Uint8Array[]>();
  /** Chunks due next; without bytes while they are being read. */
  readonly #ahead = new Map<string, Uint8Array | undefined>();
  #unwrittenBytes = 0;
  /** One after the other, so that no file is removed before it is written. */
  #work = Promise.resolve();

  write(file: string, parts: readonly Uint8Array[]): void {
    const length = lengthOf(parts);
    if (this.#unwrittenBytes + length > MAX_UNWRITTEN_BYTES) {
      throw new Error('the drive holding the delay buffer is too slow');
    }
    this.#unwritten.set(file, parts);
    this.#unwrittenBytes += length;
    this.#next(async () => {
      try {
        if (this.#unwritten.has(file)) await writeParts(file, parts);
        this.#unwritten.delete(file);
      } catch (error) {
        this.failure = errorText(error); // the chunk itself can still be read from memory
      } finally {
        this.#unwrittenBytes -= length;
      }
    });
  }

  readAhead(file: string): void {
    if (this.#ahead.has(file)) return;
    const unwritten = this.#unwritten.get(file);
    this.#ahead.set(file, unwritten && Buffer.concat(unwritten));
    if (unwritten) return;
    readWhole(file).then(
      (bytes) => this.#ahead.has(file) && this.#ahead.set(file, bytes),
      () => {}, // `read` tries again and tells
    );
  }

  read(file: string): Uint8Array {
    const unwritten = this.#unwritten.get(file);
    return this.#ahead.get(file) ?? (unwritten ? Buffer.concat(unwritten) : readFileSync(file));
  }

  remove(path: string): void {
    this.#ahead.delete(path);
    this.#unwritten.delete(path);
    this.#next(() => rm(path, { recursive: true, force: true }).catch(() => {}));
  }

  #next(run: () => Promise<void>): void {
    this.#work = this.#work.then(run);
  }
}

/** Without a copy of the whole chunk. */
async function writeParts(file: string, parts: readonly Uint8Array[]): Promise<void> {
  const handle = await open(file, 'w');
  try {
    const { bytesWritten } = await handle.writev(parts);
    if (bytesWritten < lengthOf(parts)) throw new Error('the drive took only a part of a chunk');
  } finally {
    await handle.close();
  }
}

/** In one step: Node's own `readFile` puts a large file together from many small parts. */
async function readWhole(file: string): Promise<Uint8Array> {
  const handle = await open(file);
  try {
    const { size } = await handle.stat();
    const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafeSlow(size), 0, size, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}

function lengthOf(parts: readonly Uint8Array[]): number {
  return parts.reduce((sum, { length }) => sum + length, 0);
}

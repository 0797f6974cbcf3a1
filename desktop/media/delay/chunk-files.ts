/** Where a disk spool keeps its chunks: in files, at once or behind the back of the thread that carries the program. */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { errorText } from '#shared/error-text.ts';

export interface ChunkFiles {
  /** Why an earlier chunk could not be written. */
  readonly failure: string | undefined;
  /** Throws when the chunk can't be taken. */
  write(file: string, bytes: Uint8Array): void;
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
  write: writeFileSync,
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
  readonly #unwritten = new Map<string, Uint8Array>();
  /** Chunks due next; without bytes while they are being read. */
  readonly #ahead = new Map<string, Uint8Array | undefined>();
  #unwrittenBytes = 0;
  /** One after the other, so that no file is removed before it is written. */
  #work = Promise.resolve();

  write(file: string, bytes: Uint8Array): void {
    if (this.#unwrittenBytes + bytes.length > MAX_UNWRITTEN_BYTES) {
      throw new Error('the drive holding the delay buffer is too slow');
    }
    this.#unwritten.set(file, bytes);
    this.#unwrittenBytes += bytes.length;
    this.#next(async () => {
      try {
        if (this.#unwritten.has(file)) await writeFile(file, bytes);
        this.#unwritten.delete(file);
      } catch (error) {
        this.failure = errorText(error); // the chunk itself can still be read from memory
      } finally {
        this.#unwrittenBytes -= bytes.length;
      }
    });
  }

  readAhead(file: string): void {
    if (this.#ahead.has(file)) return;
    this.#ahead.set(file, this.#unwritten.get(file));
    if (this.#unwritten.has(file)) return;
    readFile(file).then(
      (bytes) => this.#ahead.has(file) && this.#ahead.set(file, bytes),
      () => {}, // `read` tries again and tells
    );
  }

  read(file: string): Uint8Array {
    return this.#ahead.get(file) ?? this.#unwritten.get(file) ?? readFileSync(file);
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

/** Keeps the chunks of a delayed program in files. `directFiles` waits for every write, `BackgroundFiles` doesn't. */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { readUncached, readUncachedNow, wholePages, writeUncached } from '#platform/os/uncached-files.ts';
import { errorText } from '#shared/error-text.ts';

/** Room for 16 MiB and one more record of the largest size. The part that is never filled takes no real memory. */
const CHUNK_MEMORY_BYTES = 33 * 1024 * 1024;

export interface ChunkFiles {
  /** Why an earlier chunk could not be written. The spool clears this text when it drops all its chunks. */
  failure: string | undefined;
  /** Returns memory for a new chunk. The caller gives it back with `write` or `free`. */
  allocate(): Uint8Array;
  /** Writes a chunk, which has to begin at the start of its allocated memory. Throws on a failure. */
  write(file: string, chunk: Uint8Array): void;
  /** Begins to read a chunk that will be needed in a moment. */
  readAhead(file: string): void;
  /** Answers the chunk, in memory that belongs to the caller until `free`. Throws when the chunk is gone. */
  read(file: string): Uint8Array;
  free(chunk: Uint8Array): void;
  /** Removes a file or the whole folder. Failures are ignored: a later spool removes files that stay behind. */
  remove(path: string): void;
}

/** Files that are written and read at once: each call waits for the drive. */
export const directFiles: ChunkFiles = {
  failure: undefined,
  allocate: () => new Uint8Array(CHUNK_MEMORY_BYTES),
  write: (file, chunk) => writeFileSync(file, chunk),
  readAhead: () => {},
  read: readFileSync,
  free: () => {},
  remove(path) {
    try {
      rmSync(path, { recursive: true, force: true });
    } catch {
      // a later spool removes the files
    }
  },
};

/** Ten seconds of a program at 50 Mbit/s. A drive that falls further behind can't hold the delay. */
const MAX_UNWRITTEN_BYTES = 64 * 1024 * 1024;
/** Unused blocks of memory that are kept for later chunks. One chunk fills while another plays, so two are enough. */
const MAX_SPARE = 2;

/**
 * Writes and reads chunks in the background, and past the system's file cache: an hour of program would push the game's
 * files out of that cache. A chunk that is not written yet is read from memory.
 */
export class BackgroundFiles implements ChunkFiles {
  failure: string | undefined;
  readonly #spare: Uint8Array[] = [];
  readonly #unwritten = new Map<string, Uint8Array>();
  /** Chunks that are read in advance, by file. Undefined while the drive is still reading. */
  readonly #ahead = new Map<string, Uint8Array | undefined>();
  #unwrittenBytes = 0;
  /** Writes and removals run one after the other, so that no file is removed before it is written. */
  #work = Promise.resolve();

  allocate(): Uint8Array {
    return this.#spare.pop() ?? wholePages(CHUNK_MEMORY_BYTES);
  }

  write(file: string, chunk: Uint8Array): void {
    if (this.#unwrittenBytes + chunk.length > MAX_UNWRITTEN_BYTES) {
      throw new Error('the drive holding the delay buffer is too slow');
    }
    this.#unwritten.set(file, chunk);
    this.#unwrittenBytes += chunk.length;
    this.#next(async () => {
      try {
        if (this.#unwritten.has(file)) await writeUncached(file, chunk);
        if (this.#unwritten.delete(file)) this.free(chunk);
      } catch (error) {
        // After a `failure` the spool takes no more data, but it can still read this chunk from memory.
        if (this.#unwritten.has(file)) this.failure = errorText(error);
      } finally {
        this.#unwrittenBytes -= chunk.length;
      }
    });
  }

  readAhead(file: string): void {
    if (this.#ahead.has(file) || this.#unwritten.has(file)) return;
    const memory = this.allocate();
    this.#ahead.set(file, undefined);
    readUncached(file, memory).then(
      (chunk) => (this.#ahead.has(file) ? this.#ahead.set(file, chunk) : this.free(memory)),
      () => this.free(memory), // `read` tries again and throws
    );
  }

  read(file: string): Uint8Array {
    const chunk = this.#ahead.get(file) ?? this.#unwritten.get(file);
    this.#ahead.delete(file);
    this.#unwritten.delete(file);
    return chunk ?? readUncachedNow(file, this.allocate());
  }

  free({ buffer }: Uint8Array): void {
    if (this.#spare.length < MAX_SPARE) this.#spare.push(new Uint8Array(buffer));
  }

  /** Frees a chunk's memory even while the chunk is being written, since its file is removed right afterwards. */
  remove(path: string): void {
    for (const chunks of [this.#ahead, this.#unwritten]) {
      const chunk = chunks.get(path);
      if (chunk) this.free(chunk);
      chunks.delete(path);
    }
    this.#next(() => rm(path, { recursive: true, force: true }).catch(() => {}));
  }

  #next(run: () => Promise<void>): void {
    this.#work = this.#work.then(run);
  }
}

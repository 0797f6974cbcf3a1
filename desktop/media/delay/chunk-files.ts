/**
 * Stores a delayed program on disk, in files of a few seconds each, called chunks. `directFiles` waits for every write,
 * `BackgroundFiles` doesn't.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { readUncached, readUncachedNow, wholePages, writeUncached } from '#platform/os/uncached-files.ts';
import { errorText } from '#shared/error-text.ts';

/**
 * 16 MiB for a few seconds of the program, another 16 MiB for a last frame of the largest possible size, and some more.
 * Memory that is never filled costs nothing.
 */
const CHUNK_MEMORY_BYTES = 33 * 1024 * 1024;

export interface ChunkFiles {
  /** Why an earlier part of the program could not be written. The delay buffer clears it when it drops everything. */
  failure: string | undefined;
  /** Returns memory for the next few seconds of the program. The caller gives it back with `write` or `free`. */
  allocate(): Uint8Array;
  /** `chunk` must begin at the start of the memory that `allocate` has returned. Throws if the drive is too slow. */
  write(file: string, chunk: Uint8Array): void;
  /** Begins to read a file that viewers will need in a moment. */
  readAhead(file: string): void;
  /** The memory belongs to the caller until the caller passes it to `free`. Throws if the file can't be read. */
  read(file: string): Uint8Array;
  free(chunk: Uint8Array): void;
  /** Removes a file or the whole folder. Failures are ignored: the next start of the app removes what stays behind. */
  remove(path: string): void;
}

/** Each call returns only when the drive has finished. */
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
      // The next start of the app deletes what can't be deleted now.
    }
  },
};

/** Ten seconds of a program at 50 Mbit/s. A drive that falls further behind is too slow to hold a delay. */
const MAX_UNWRITTEN_BYTES = 64 * 1024 * 1024;
/** One block of memory is filled while another is played. */
const MAX_SPARE = 2;

/** Works without the system's file cache, because an hour of video would push the game's files out of it. */
export class BackgroundFiles implements ChunkFiles {
  failure: string | undefined;
  readonly #spare: Uint8Array[] = [];
  readonly #unwritten = new Map<string, Uint8Array>();
  /** The files that were read in advance. Undefined while the drive is still reading. */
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
        // If viewers still need the file, `read` finds its data in memory, but the delay buffer accepts no new data.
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
      // `read` then tries again, and throws if that fails, too.
      () => this.free(memory),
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

  /** Frees the memory even while its data is being written to the drive, because nobody will read the file. */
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

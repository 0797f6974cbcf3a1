/**
 * Large files that bypass the system's cache don't push other programs' files out of it. Drives then accept only whole
 * sectors, in memory that begins at a page boundary.
 */
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';

const SECTOR_BYTES = 4096;
const WASM_PAGE_BYTES = 65_536;
/** Node has no name for this flag on Windows, but accepts its number. */
const UNCACHED = process.platform === 'win32' ? 0x2000000 : constants.O_DIRECT;

/** Memory that begins at a page boundary. It takes up RAM only as far as it is filled. */
export function wholePages(bytes: number): Uint8Array {
  return new Uint8Array(new WebAssembly.Memory({ initial: Math.ceil(bytes / WASM_PAGE_BYTES) }).buffer);
}

/** The bytes must stand at the beginning of memory from `wholePages`. Zeros fill the file's last sector. */
export async function writeUncached(file: string, { buffer, length }: Uint8Array): Promise<void> {
  const sectors = new Uint8Array(buffer, 0, Math.ceil(length / SECTOR_BYTES) * SECTOR_BYTES);
  sectors.fill(0, length);
  const handle = await openUncached(file, constants.O_WRONLY | constants.O_CREAT);
  try {
    const { bytesWritten } = await handle.write(sectors, 0, sectors.length, 0);
    if (bytesWritten < sectors.length) throw new Error('the drive took only a part of a file');
  } finally {
    await handle.close();
  }
}

/** Resolves with the part of `memory` that the file fills. */
export async function readUncached(file: string, memory: Uint8Array): Promise<Uint8Array> {
  const handle = await openUncached(file, constants.O_RDONLY);
  try {
    // If the read could fill all of `memory`, the system would reserve all of it, even for a short file.
    const { size } = await handle.stat();
    const { bytesRead } = await handle.read(memory, 0, size, 0);
    return memory.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}

/** Blocks this process until the drive has answered. */
export function readUncachedNow(file: string, memory: Uint8Array): Uint8Array {
  const handle = openUncachedNow(file);
  try {
    return memory.subarray(0, readSync(handle, memory, 0, fstatSync(handle).size, 0));
  } finally {
    closeSync(handle);
  }
}

/** Some file systems only allow access through the cache. */
function openUncached(file: string, flags: number): Promise<FileHandle> {
  return open(file, flags | UNCACHED).catch(() => open(file, flags));
}

function openUncachedNow(file: string): number {
  try {
    return openSync(file, constants.O_RDONLY | UNCACHED);
  } catch {
    return openSync(file, constants.O_RDONLY);
  }
}

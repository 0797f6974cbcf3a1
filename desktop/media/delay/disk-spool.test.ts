import { mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { parseFlvFile, writeFlvTag, type FlvTag } from '#shared/irl/flv.ts';
import { tag } from '#shared/irl/testing/tags.ts';
import { eventually } from '../../../test/support/eventually.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { BackgroundFiles, directFiles } from './chunk-files.ts';
import { DiskDelaySpool, sweepOrphans, type DiskDelaySpoolOptions } from './disk-spool.ts';

const PAYLOAD_BYTES = 985; // On disk, each frame in this test takes 1000 bytes.
const picture = (at: number) => tag('video', at, new Uint8Array(PAYLOAD_BYTES).fill(at / 100));

function createSpool(options: DiskDelaySpoolOptions = {}) {
  const spool = new DiskDelaySpool({ root: temporaryFolder(), ...options });
  const append = (from: number, to: number) => {
    let isTaken = true;
    for (let at = from; at < to; at += 100) isTaken &&= spool.append(writeFlvTag(picture(at)));
    return isTaken;
  };
  const read = (ms: number) => spool.readInto(ms).map(({ timestamp }) => timestamp);
  return { spool, append, read, files: () => readdirSync(spool.dir) };
}

const times = (from: number, to: number) => Array.from({ length: (to - from) / 100 }, (_, at) => from + at * 100);

test.each([
  ['at once', () => directFiles],
  ['in the background', () => new BackgroundFiles()],
])('records come out in the order in which they went in, with files written %s', async (_how, createFiles) => {
  const { spool, append, read, files } = createSpool({ files: createFiles() });
  expect(append(0, 10_000)).toBe(true);
  await eventually(() => files().length === 3);
  expect(parseFlvFile(readFileSync(join(spool.dir, 'chunk-000000.flv')))[0]).toEqual(picture(2100));
  expect(read(4950)).toEqual(times(0, 5000));
  expect(spool.bytes()).toBe(50_000);
  expect(read(Infinity)).toEqual(times(5000, 10_000));
  expect(spool.bytes()).toBe(0);
  await eventually(() => files().length === 0);
  spool.destroy();
  await eventually(() => expect(files).toThrow('ENOENT'));
});

test('pictures that were taken out stay intact when the memory of their chunk is used again', async () => {
  const { spool, append } = createSpool({ files: new BackgroundFiles() });
  const taken: FlvTag[] = [];
  for (let at = 0; at < 30_000; at += 100) {
    append(at, at + 100);
    taken.push(...spool.readInto(at - 5000));
    await setImmediate();
  }
  expect(taken.map(({ payload }) => payload.at(-1))).toEqual(times(0, 25_000).map((at) => at / 100));
  spool.destroy();
});

test('a short delay never touches the disk', () => {
  const { spool, append, read, files } = createSpool();
  for (let at = 0; at < 10_000; at += 100) {
    append(at, at + 100);
    read(at - 1500);
    expect(files()).toEqual([]);
  }
  expect(spool.bytes()).toBe(15_000);
});

test('a lost chunk costs only its own seconds', () => {
  const { spool, append, read } = createSpool();
  append(0, 10_000);
  rmSync(join(spool.dir, 'chunk-000000.flv'));
  expect(read(Infinity)).toEqual([...times(0, 2100), ...times(4200, 10_000)]);
  expect(spool.bytes()).toBe(0);
});

test('chunks that are skipped are dropped unread', () => {
  const reads: string[] = [];
  const files = { ...directFiles, read: (file: string) => (reads.push(file), directFiles.read(file)) };
  const { spool, append, read } = createSpool({ files });
  append(0, 60_000);
  spool.dropUpTo(50_000);
  expect(reads).toHaveLength(1);
  expect(read(50_200)).toEqual([50_100, 50_200]);
  expect(spool.bytes()).toBe(97_000);
});

test('once the drive is full, every record is refused until the buffer is reset', () => {
  const { spool, append, read } = createSpool({ freeFloorBytes: 1e18 });
  expect(append(0, 4200)).toBe(false);
  expect(spool.lastError).toBe('the drive holding the delay buffer is full');
  expect([append(4200, 4300), spool.bytes(), read(Infinity).length]).toEqual([false, 21_000, 21]);
  spool.reset();
  expect(append(0, 100)).toBe(true);
});

test('when the folder disappears, the next record is refused, but the next delay works again', async () => {
  const { spool, append, files } = createSpool({ files: new BackgroundFiles() });
  append(0, 2100);
  rmSync(spool.dir, { recursive: true });
  expect(append(2100, 4200)).toBe(true);
  await eventually(() => !append(4200, 4300));
  expect(spool.lastError).toContain('ENOENT');
  spool.reset();
  expect(append(0, 4200)).toBe(true);
  await eventually(() => files().length === 1);
  expect(append(4200, 4300)).toBe(true);
});

test('beyond the limit, or without a folder, a record is refused and nothing is thrown', () => {
  const { spool, append } = createSpool({ maxBytes: 2000 });
  expect([append(0, 200), append(200, 300)]).toEqual([true, false]);
  spool.setMaxBytes(3000);
  expect(append(200, 300)).toBe(true);
  const file = join(temporaryFolder(), 'file');
  writeFileSync(file, '');
  const broken = createSpool({ root: file });
  expect([broken.append(0, 100), broken.read(0), broken.spool.freeBytes()]).toEqual([false, [], undefined]);
});

test('the buffers of crashed processes are removed, and buffers in use are not', async () => {
  const root = temporaryFolder();
  const { spool } = createSpool({ root });
  for (const folder of ['spool-1-old', 'spool-2-old', 'cards-1', 'other']) mkdirSync(join(root, folder));
  expect(await sweepOrphans(root, (pid) => pid === 2)).toBe(2);
  expect(await sweepOrphans(root)).toBe(1);
  expect(readdirSync(root).sort()).toEqual(['other', spool.dir.slice(root.length + 1)]);
  spool.destroy();
});

import { expect, test } from 'vitest';
import { MemoryDelaySpool } from './delay-spool-memory.ts';
import { writeFlvTag } from '../flv.ts';
import { frame, keyframe, sound } from '../testing/tags.ts';

test('tags that are due leave the spool in the order in which they came', () => {
  const spool = new MemoryDelaySpool();
  const tags = [keyframe(100), sound(90), frame(133), frame(0x1000000)];
  for (const tag of tags) expect(spool.append(writeFlvTag(tag))).toBe(true);
  expect(spool.readInto(95)).toEqual([]);
  expect(spool.readInto(100)).toEqual(tags.slice(0, 2));
  expect(spool.bytes()).toBe(2 * writeFlvTag(frame(0)).length);
  expect(spool.readInto(Infinity)).toEqual(tags.slice(2));
  expect(spool.bytes()).toBe(0);
});

test('a full spool refuses records, and accepts them again when there is room', () => {
  const record = writeFlvTag(frame(0));
  const spool = new MemoryDelaySpool({ maxBytes: 2 * record.length });
  const append = (): boolean => spool.append(record);
  expect([append(), append(), append()]).toEqual([true, true, false]);
  spool.readInto(0);
  expect(append()).toBe(true);
  spool.reset();
  expect([spool.bytes(), append()]).toEqual([0, true]);
});

test('a record that could not be read back is refused', () => {
  const spool = new MemoryDelaySpool();
  const record = writeFlvTag(frame(0));
  const script = Uint8Array.of(18, ...record.subarray(1));
  for (const broken of [new Uint8Array(), record.subarray(0, 20), script]) expect(spool.append(broken)).toBe(false);
  expect(spool.bytes()).toBe(0);
});

test('a destroyed spool stays empty', () => {
  const spool = new MemoryDelaySpool();
  spool.append(writeFlvTag(frame(0)));
  spool.destroy();
  spool.reset();
  spool.destroy();
  expect([spool.append(writeFlvTag(frame(0))), spool.bytes(), spool.readInto(Infinity)]).toEqual([false, 0, []]);
});

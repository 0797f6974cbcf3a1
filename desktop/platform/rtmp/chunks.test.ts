import { expect, test } from 'vitest';
import { ChunkReader } from './chunk-reader.ts';
import { encodeMessages } from './chunk-writer.ts';
import { MessageType, type RtmpMessage } from './message.ts';

/** The test runner takes seconds to compare long buffers, but not long texts. */
function withText(messages: readonly RtmpMessage[]): unknown[] {
  return messages.map((message) => ({ ...message, payload: message.payload.toString('latin1') }));
}

function readAll(pieces: Iterable<Buffer>, chunkSize = 128): RtmpMessage[] {
  const messages: RtmpMessage[] = [];
  const reader = new ChunkReader((message) => messages.push(message));
  reader.setChunkSize(chunkSize);
  for (const piece of pieces) reader.push(piece);
  return messages;
}

function* cut(bytes: Buffer, size: number): Generator<Buffer> {
  for (let offset = 0; offset < bytes.length; offset += size) yield bytes.subarray(offset, offset + size);
}

test.each([1, 128, 60_000])('messages in chunks of %i bytes arrive whole, however they are cut', (chunkSize) => {
  const sizes = [0, 1, chunkSize, chunkSize + 1, 3 * chunkSize];
  const times = [0, 0xfffffe, 0xffffff, 0x1000000, 0xffffffff];
  const sent = sizes.flatMap((size, index) =>
    times.map((timestamp) => ({
      type: [MessageType.audio, MessageType.video, MessageType.command][index % 3]!,
      streamId: 1,
      timestamp,
      payload: Buffer.alloc(size, index + 1),
    })),
  );
  const bytes = encodeMessages(sent, chunkSize);
  for (const piece of [7, 1000, bytes.length]) {
    expect(withText(readAll(cut(bytes, piece), chunkSize))).toEqual(withText(sent));
  }
});

test('messages on two chunk streams may interleave, and short headers build on the header before', () => {
  const video = [6, 0, 0, 100, 0, 0, 130, 9, 1, 0, 0, 0];
  const audio = [4, 0, 0, 90, 0, 0, 1, 8, 1, 0, 0, 0];
  const bytes = Buffer.concat([
    Buffer.from([...video, ...Buffer.alloc(128, 7)]),
    Buffer.from([...audio, 1]),
    Buffer.of(0xc6, 7, 7), // The rest of the picture.
    Buffer.of(0x84, 0, 0, 21, 2), // The second piece of sound, 21 ms after the first.
    Buffer.of(0xc4, 3), // The third piece of sound, again 21 ms later.
  ]);
  expect(readAll([bytes]).map(({ type, timestamp, payload }) => [type, timestamp, payload.length])).toEqual([
    [8, 90, 1],
    [9, 100, 130],
    [8, 111, 1],
    [8, 132, 1],
  ]);
});

test('the chunk size may change within a message', () => {
  const picture = [6, 0, 0, 0, 0, 1, 0, 9, 1, 0, 0, 0]; // Announces a picture of 256 bytes.
  const resize = [2, 0, 0, 0, 0, 0, 4, 1, 0, 0, 0, 0, 0, 0, 0, 100];
  const rest = [0xc6, ...Buffer.alloc(100, 2), 0xc6, ...Buffer.alloc(28, 3)];
  const sizes: number[] = [];
  const reader = new ChunkReader(({ type, payload }) => {
    if (type === MessageType.setChunkSize) reader.setChunkSize(payload.readUInt32BE());
    else sizes.push(payload.filter((byte) => byte === 2).length, payload.length);
  });
  reader.push(Buffer.from([...picture, ...Buffer.alloc(128, 1), ...resize, ...rest]));
  expect(sizes).toEqual([100, 256]);
});

test('after 4 h 39 min, when times need more bytes, publishers may leave them out within a message', () => {
  const begin = (length: number): number[] => [6, 0xff, 0xff, 0xff, 0, 0, length, 9, 1, 0, 0, 0, 1, 0, 0, 7];
  const sent = [129, 132, 200].map((length) => Buffer.alloc(length, length));
  const bytes = sent.flatMap((payload) => [
    ...begin(payload.length),
    ...payload.subarray(0, 128),
    0xc6,
    ...payload.subarray(128),
  ]);
  const messages = readAll(cut(Buffer.from([...bytes, ...begin(0)]), 50));
  expect(withText(messages.slice(0, 3))).toEqual(
    withText(sent.map((payload) => ({ type: MessageType.video, streamId: 1, timestamp: 0x1000007, payload }))),
  );
});

test('a message takes no memory for bytes that are only announced', () => {
  const before = process.memoryUsage().arrayBuffers;
  const announce = (chunkStream: number): Buffer => Buffer.of(chunkStream, 0, 0, 0, 0xff, 0xff, 0xff, 9, 1, 0, 0, 0, 0);
  const reader = new ChunkReader(() => {});
  reader.setChunkSize(1);
  for (let chunkStream = 2; chunkStream < 34; chunkStream++) reader.push(announce(chunkStream));
  expect(process.memoryUsage().arrayBuffers - before).toBeLessThan(4e6);
  expect(() => reader.push(announce(40))).toThrow('too many chunk streams');
});

test('unfinished messages take bounded memory', () => {
  const reader = new ChunkReader(() => {});
  reader.setChunkSize(9e6);
  const begin = (chunkStream: number): Buffer => Buffer.of(chunkStream, 0, 0, 0, 0xff, 0xff, 0xff, 9, 1, 0, 0, 0);
  reader.push(Buffer.concat([begin(4), Buffer.alloc(9e6)]));
  expect(() => reader.push(Buffer.concat([begin(5), Buffer.alloc(9e6)]))).toThrow('unfinished');
});

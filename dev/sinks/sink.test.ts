import { afterEach, expect, test, vi } from 'vitest';
import { RtmpPushClient } from '#platform/rtmp/index.ts';
import { type Sink, startSink } from './sink.ts';

const keyFrame = Uint8Array.of(0x17, 1, 0, 0, 0, 9);
const frame = Uint8Array.of(0x27, 1, 0, 0, 0, 9);
const sound = Uint8Array.of(0xaf, 1, 9);

const closers: (() => unknown)[] = [];
afterEach(async () => {
  for (const close of closers.splice(0).reverse()) await close();
});

async function start(): Promise<Sink> {
  const sink = await startSink();
  closers.push(() => sink.kill());
  return sink;
}

function publish(sink: Sink, key: string): RtmpPushClient {
  const client = new RtmpPushClient(`rtmp://127.0.0.1:${sink.port}/app/${key}`);
  closers.push(() => client.stop());
  client.startPush();
  client.pushVideo(keyFrame, 0);
  return client;
}

const received = (sink: Sink, index: number) => vi.waitUntil(() => sink.streams[index]?.video.messages);

test('the stand-in for a platform counts what arrives, and tells an announced end from a lost connection', async () => {
  const sink = await start();
  const polite = publish(sink, 'polite');
  await received(sink, 0);
  for (const time of [33, 67, 133]) polite.pushVideo(frame, time);
  polite.pushAudio(sound, 40);
  polite.stop();
  await vi.waitUntil(() => sink.streams[0]?.end);
  expect(sink.streams[0]).toMatchObject({
    path: '/app/polite',
    keyFrames: 1,
    bytes: 27,
    video: { messages: 4, firstMs: 0, lastMs: 133, longestStepMs: 66 },
    audio: { messages: 1 },
    end: { how: 'unpublished' },
  });

  publish(sink, 'lost');
  await received(sink, 1);
  await sink.kill();
  expect(sink.streams[1]).toMatchObject({ path: '/app/lost', end: { how: 'dropped' } });
  await sink.restart();
  publish(sink, 'again');
  await received(sink, 2);
});

test('the stand-in for a platform can refuse a broadcast, or stop reading it for a while', async () => {
  const sink = await start();
  sink.setMood('refusing');
  publish(sink, 'refused');
  await vi.waitUntil(() => sink.refusals === 1);
  expect(sink.streams).toEqual([]);

  sink.setMood('receiving');
  const client = publish(sink, 'stalled');
  await received(sink, 0);
  sink.setMood('stalled');
  client.pushVideo(frame, 33);
  await vi.waitUntil(() => (sink.streams[0]?.longestSilenceMs ?? 0) > 50);
  expect(sink.streams[0]?.video.messages).toBe(1);
  sink.setMood('receiving');
  await vi.waitUntil(() => sink.streams[0]?.video.messages === 2);
});

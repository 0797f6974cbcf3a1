/** A relay fails in the middle of a broadcast and comes back. Both relays listen on RTMP's own port, as real ones do. */
import { expect, onTestFinished, test } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { publishTestPicture } from '../support/test-picture.ts';

const KEY = 'relay_secret_0815';
const FLV_TAG_BYTES = 15;

test('another relay takes over, and the broadcast returns to the first one when that is back', async () => {
  const relayServers = [{ hostname: '127.0.0.2' }, { hostname: '127.0.0.3' }] as const;
  const [first, second] = [
    await startSink({ host: relayServers[0].hostname, port: 1935 }),
    await startSink({ host: relayServers[1].hostname, port: 1935 }),
  ];
  onTestFinished(() => first.kill());
  onTestFinished(() => second.kill());
  const plane = await startMediaPlane({ platforms: 1, relayStatus: { ...relayServers[0], key: KEY } });
  plane.service.state.relayServers = [...relayServers];
  const picture = publishTestPicture(plane.ingestUrl, { size: '640x360' });
  await eventually(() => first.latest?.keyFrames === 3);
  expect(first.latest?.path).toBe(`/live/${KEY}`);

  await first.kill();
  await eventually(() => second.isReceiving);
  expect(await plane.streaming.snapshot()).toMatchObject({
    fallbackState: 'cloud-failover',
    activeCloudHost: '127.0.0.3',
    failedHosts: ['127.0.0.2'],
    lastError: 'Cloud relay 127.0.0.2 failed — switched to 127.0.0.3.',
  });
  await first.restart();
  await eventually(() => first.streams.length === 2 && first.isReceiving, { timeoutMs: 25_000 });
  expect(second.latest?.end?.how).toBe('unpublished');
  await eventually(async () => (await plane.streaming.snapshot()).fallbackState === 'normal');

  await picture.stop();
  await eventually(() => first.latest?.end?.how === 'unpublished');
  const { lastSummary } = await plane.streaming.snapshot();
  expect(lastSummary).toMatchObject({
    endReason: 'publisher_done',
    failoverCount: 1,
    recoveryCount: 1,
    cloudUptimePct: 100,
    dests: [{ platform: 'cloud-relay' }],
  });
  const received = [...first.streams, ...second.streams]
    .map(({ bytes, video, audio }) => bytes + FLV_TAG_BYTES * (video.messages + audio.messages))
    .reduce((sum, bytes) => sum + bytes);
  expect((lastSummary?.totalBytes ?? 0) / received).toBeCloseTo(1, 1);
  expect(plane.sinks[0]?.streams).toEqual([]);
  expect(plane.said()).not.toContain(KEY);
});

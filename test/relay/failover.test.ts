/*
 * Takes a broadcast through the loss of its relay and back. Two sinks play the relays, and the
 * service lists both. The first is killed, the second has to take over, and after a restart the
 * first has to get the broadcast back. The summary at the end must count both changes and agree
 * with the bytes that the relays received.
 */
import { randomInt } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { publishTestPicture } from '../support/test-picture.ts';

const KEY = 'relay_secret_0815';
/**
 * FLV puts a header of 11 bytes before each message and a size field of 4 bytes after it.
 */
const FLV_TAG_BYTES = 15;

test('another relay takes over, and the first relay gets the broadcast back when it works again', async () => {
  // Another test run on this machine may use the same port.
  const network = `127.0.${randomInt(1, 255)}`;
  const [firstHost, secondHost] = [`${network}.2`, `${network}.3`];
  const [first, second] = [
    await startSink({ host: firstHost, port: 1935 }),
    await startSink({ host: secondHost, port: 1935 }),
  ];
  onTestFinished(() => first.kill());
  onTestFinished(() => second.kill());
  const plane = await startMediaPlane({ platforms: 1, relayStatus: { hostname: firstHost, key: KEY } });
  plane.service.state.relayServers = [{ hostname: firstHost }, { hostname: secondHost }];
  const picture = publishTestPicture(plane.ingestUrl);
  await eventually(() => (first.latest?.keyFrames ?? 0) > 2);
  expect(first.latest?.path).toBe(`/live/${KEY}`);

  await first.kill();
  await eventually(() => second.isReceiving);
  expect(await plane.streaming.snapshot()).toMatchObject({
    fallbackState: 'cloud-failover',
    activeCloudHost: secondHost,
    failedHosts: [firstHost],
    lastError: `Cloud relay ${firstHost} failed — switched to ${secondHost}.`,
  });
  await first.restart();
  // The sink keeps its earlier stream in the list, so the length of 2 shows a new connection after
  // the restart.
  await eventually(() => first.streams.length === 2 && first.isReceiving);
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
  // The sinks count only the contents of messages. Adding 15 bytes for each message gives the size
  // as FLV, to compare with the total of the app.
  const received = [...first.streams, ...second.streams]
    .map(({ bytes, video, audio }) => bytes + FLV_TAG_BYTES * (video.messages + audio.messages))
    .reduce((sum, bytes) => sum + bytes);
  // One decimal place means that the ratio may differ from 1 by less than 0.05.
  expect((lastSummary?.totalBytes ?? 0) / received).toBeCloseTo(1, 1);
  // The relay serves the platforms, so the app must not send to them directly, not even during the
  // change.
  expect(plane.sinks[0]?.streams).toEqual([]);
  expect(plane.said()).not.toContain(KEY);
});

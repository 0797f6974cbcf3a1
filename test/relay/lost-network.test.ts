/*
 * Simulates a lost network by killing the relay and the platforms while the service answers with
 * errors. After 30 s the platforms and the service return, but the relay doesn't. The app must
 * then reach the platforms directly, and its log must not contain any stream key.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { STREAM_KEY } from '../support/platforms.ts';
import { publishTestPicture } from '../support/test-picture.ts';

const KEY = 'relay_secret_0815';

test('after 30 s without a network the platforms get the broadcast again without a press', async () => {
  const relay = await startSink();
  onTestFinished(() => relay.kill());
  const relayStatus = { hostname: '127.0.0.1', rtmpPort: relay.port, key: KEY };
  const plane = await startMediaPlane({ platforms: 2, relayStatus });
  // The test starts nothing at the second address, so a change to another relay can't succeed
  // either.
  plane.service.state.relayServers = [{ hostname: '127.0.0.1' }, { hostname: '127.0.0.4' }];
  const picture = publishTestPicture(plane.ingestUrl);
  await eventually(() => relay.isReceiving);

  plane.service.troubles.set('*', { status: 503 });
  await Promise.all([relay, ...plane.sinks].map((sink) => sink.kill()));
  await sleep(30_000);
  plane.service.troubles.clear();
  // The relay stays dead on purpose: that is why the summary has one failover, no recovery and the
  // state `local-fallback`.
  await Promise.all(plane.sinks.map((sink) => sink.restart()));

  // The app waits up to 24 s between two attempts, and on a busy machine each attempt takes some seconds.
  await eventually(() => plane.sinks.every((sink) => sink.isReceiving));
  await picture.stop();
  await eventually(() => plane.sinks.every((sink) => sink.latest?.end?.how === 'unpublished'));
  expect(await plane.streaming.snapshot()).toMatchObject({
    fallbackState: 'local-fallback',
    lastSummary: { failoverCount: 1, recoveryCount: 0 },
  });
  for (const key of [KEY, STREAM_KEY]) expect(plane.said()).not.toContain(key);
});

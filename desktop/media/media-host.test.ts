import { expect, test } from 'vitest';
import { call, type MediaMessage } from '#protocol/media-protocol.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { Streaming } from './engine/streaming.ts';
import { withoutFeatures } from './engine/testing/without-features.ts';
import { createMediaHost } from './media-host.ts';

test('before an answer, the main process hears what its earlier orders have changed', async () => {
  const posted: MediaMessage[] = [];
  let hear = (_message: unknown) => {};
  const port = {
    post: (message: MediaMessage) => void posted.push(message),
    onMessage: (to: typeof hear) => (hear = to),
  };
  const hosts = { rtmpListenHost: '', rtmpHost: '' };
  const config = { ...hosts, rtmpListenPort: 0, rtmpAppPath: 'live', rtmpStreamKey: 'key', flvPort: 0 };
  createMediaHost(
    port,
    (host) => new Streaming({ config, host, parts: withoutFeatures, flvOrigin: '*', multitrack: false }),
  );
  hear(call('setBroadcastIntent', [true]));
  hear(call('broadcastIntent', [], 'm1'));
  await expect.poll(() => posted.at(-1)).toEqual({ t: 'reply', reqId: 'm1', result: true });
  const statuses = posted.flatMap((message) => (message.t === 'event' ? [message.payload as StatusEvent] : []));
  expect(statuses.map(({ _shadow }) => _shadow.goLive)).toEqual(['for all']);
});

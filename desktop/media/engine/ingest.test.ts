import { once } from 'node:events';
import { createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { canConnect } from '#platform/os/can-connect.ts';
import { freePort } from '../../../test/support/free-port.ts';
import { openIngest } from './ingest.ts';

test('the ingest opens even if another program has the same port on another address', async () => {
  const port = await freePort();
  const other = createServer().listen(port, '127.0.0.2');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  const config = { rtmpListenHost: '127.0.0.1', rtmpListenPort: port, flvPort: 0 };
  const opened = await openIngest(config, '*');
  if (opened.ok) onTestFinished(() => opened.server.close());
  expect(opened).toMatchObject({ ok: true });
});

test('the app reaches its own ingest even if the ingest is meant for an OBS on another PC', async () => {
  const port = await freePort();
  const config = { rtmpListenHost: '127.0.0.3', rtmpListenPort: port, flvPort: 0 };
  const opened = await openIngest(config, '*');
  if (opened.ok) onTestFinished(() => opened.server.close());
  const hosts = ['127.0.0.3', '127.0.0.1', '127.0.0.2'];
  expect(await Promise.all(hosts.map((host) => canConnect(host, port, 1000)))).toEqual([true, true, false]);
});

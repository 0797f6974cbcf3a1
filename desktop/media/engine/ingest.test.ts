import { once } from 'node:events';
import { createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { freePort } from '../../../test/support/free-port.ts';
import { openIngest } from './ingest.ts';

test('the ingest opens even if another program has the same port on another address', async () => {
  const port = await freePort();
  const other = createServer().listen(port, '127.0.0.2');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  const config = { rtmpListenHost: '127.0.0.1', rtmpListenPort: port, rtmpAppPath: '', rtmpStreamKey: '', flvPort: 0 };
  const opened = await openIngest(config, '*');
  if (opened.ok) onTestFinished(() => opened.server.close());
  expect(opened).toMatchObject({ ok: true });
});

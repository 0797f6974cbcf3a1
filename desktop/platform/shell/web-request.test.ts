import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { requestText } from './web-request.ts';

test('a small compressed response that unpacks to a huge one is given up', async () => {
  const packed = gzipSync(Buffer.alloc(33 * 1024 * 1024, ' '));
  expect(packed.length).toBeLessThan(50_000);
  const server = createServer((_request, response) => response.setHeader('content-encoding', 'gzip').end(packed));
  onTestFinished(() => void server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await expect(requestText(fetch, url, { method: 'GET', headers: {} })).rejects.toThrow('too large');
});

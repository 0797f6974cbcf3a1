/** Simulates a slow internet connection: a local server that passes only some kbit/s on to another server. */
import { connect, createServer, type AddressInfo } from 'node:net';

export interface NarrowLine {
  readonly port: number;
  kbps: number;
  close(): void;
}

export async function openNarrowLine({
  to,
  kbps,
}: {
  readonly to: number;
  readonly kbps: number;
}): Promise<NarrowLine> {
  const closers = new Set<() => void>();
  const server = createServer((client) => {
    const upstream = connect(to, '127.0.0.1');
    const close = () => {
      closers.delete(close);
      clearTimeout(next);
      client.destroy();
      upstream.destroy();
    };
    closers.add(close);
    let next: NodeJS.Timeout | undefined;
    client.on('data', (data) => {
      upstream.write(data);
      client.pause();
      next = setTimeout(() => client.resume(), (data.length * 8) / line.kbps);
    });
    upstream.pipe(client);
    for (const end of [client, upstream]) end.on('error', close).on('close', close);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const line = {
    port: (server.address() as AddressInfo).port,
    kbps,
    close() {
      server.close();
      for (const close of closers) close();
    },
  };
  return line;
}

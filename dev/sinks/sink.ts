/**
 * Stands in for a streaming platform that accepts every stream key. Like a real platform, it can also refuse a
 * broadcast, stop reading it, or go away and come back.
 */
import { join } from 'node:path';
import { type PublishSession, RtmpServer } from '#platform/rtmp/index.ts';
import { freePort } from '../../test/support/free-port.ts';
import { ReceivedStream, type StreamEnd } from './received-stream.ts';

export type SinkMood = 'receiving' | 'refusing' | 'stalled';

export interface SinkOptions {
  readonly host?: string;
  /** By default outside the range that the system gives to others, so that `restart` can open the port again. */
  readonly port?: number;
  /** The folder in which each broadcast is recorded as an FLV file. */
  readonly recordTo?: string;
}

export interface Sink {
  readonly port: number;
  /** Oldest first. */
  readonly streams: readonly ReceivedStream[];
  readonly latest: ReceivedStream | undefined;
  /** Whether a broadcast is running and its first picture has arrived. */
  readonly isReceiving: boolean;
  readonly refusals: number;
  /**
   * `refusing` refuses new broadcasts, as some platforms do only after `afterMs`. `stalled` reads nothing more from any
   * broadcast until the next call.
   */
  setMood(mood: SinkMood, afterMs?: number): void;
  /** Breaks all connections and closes the port, as if the platform had failed. */
  kill(): Promise<void>;
  /** Opens the port again after `kill`. */
  restart(): Promise<void>;
}

export async function startSink({ host = '127.0.0.1', port: wantedPort, recordTo }: SinkOptions = {}): Promise<Sink> {
  const streams: ReceivedStream[] = [];
  const live = new Map<string, { session: PublishSession; stream: ReceivedStream }>();
  let mood: SinkMood = 'receiving';
  let refusesAfterMs = 0;
  let refusals = 0;

  const refuse = (session: PublishSession) => {
    refusals += 1;
    session.reject();
  };

  const begin = (session: PublishSession) => {
    if (mood === 'refusing') {
      if (refusesAfterMs === 0) refuse(session);
      else setTimeout(refuse, refusesAfterMs, session).unref();
      return;
    }
    if (mood === 'stalled') session.socket.pause();
    const file = recordTo && join(recordTo, `${streams.length}${session.streamPath.replaceAll('/', '-')}.flv`);
    const stream = new ReceivedStream(session.streamPath, file);
    session.tap((message) => stream.add(message));
    streams.push(stream);
    live.set(session.id, { session, stream });
  };

  const finish = (id: string, how: StreamEnd['how']) => {
    live.get(id)?.stream.finish(how);
    live.delete(id);
  };

  const listen = async (port: number) => {
    // With a shorter limit, the server would close the connections that a test has stalled.
    const server = new RtmpServer({ host, port, timeoutMs: 3_600_000 });
    server.on('prePublish', (id) => {
      const session = server.getSession(id);
      if (session) begin(session);
    });
    server.on('donePublish', (id, _path, isLost) => finish(id, isLost ? 'dropped' : 'unpublished'));
    await server.listen();
    return server;
  };

  let server = await listen(wantedPort ?? (await freePort()));
  const { port } = server;
  return {
    port,
    streams,
    get latest() {
      return streams.at(-1);
    },
    get isReceiving() {
      const stream = streams.at(-1);
      return stream !== undefined && stream.keyFrames > 0 && !stream.end;
    },
    get refusals() {
      return refusals;
    },
    setMood(next, afterMs = 0) {
      mood = next;
      refusesAfterMs = afterMs;
      for (const { session } of live.values()) {
        if (mood === 'stalled') session.socket.pause();
        else session.socket.resume();
      }
    },
    async kill() {
      const closed = server.close();
      for (const id of live.keys()) finish(id, 'dropped');
      await closed;
    },
    async restart() {
      server = await listen(port);
    },
  };
}

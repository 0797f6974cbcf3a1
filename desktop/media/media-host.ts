/** Connects the main process and the media process, so that each can call functions of the other. */
import type { EventEmitter } from 'node:events';
import {
  FIRE_AND_FORGET,
  HOST_METHODS,
  REQUEST_REPLY,
  type Engine,
  type HostCalls,
  type Remote,
} from '#protocol/engine-methods.ts';
import {
  TYPES,
  event,
  hostCall,
  readMessage,
  reply,
  type CallMessage,
  type MediaMessage,
  type MediaPort,
} from '#protocol/media-protocol.ts';
import { RemoteCalls } from '#protocol/remote-calls.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { errorText } from '#shared/error-text.ts';

const ENGINE_METHODS: ReadonlySet<string> = new Set([...FIRE_AND_FORGET, ...REQUEST_REPLY]);

export type HostedEngine = Engine & EventEmitter<{ status: [StatusEvent] }> & { readonly tellNews: () => void };

/** The `host` that `createEngine` gets stands for the main process. */
export function createMediaHost<Hosted extends HostedEngine>(
  port: MediaPort,
  createEngine: (host: Remote<HostCalls>) => Hosted,
): Hosted {
  const post = (message: MediaMessage): void => {
    try {
      port.post(message);
    } catch (error) {
      console.error(`[media-process] post failed: ${errorText(error)}`);
    }
  };
  const hostCalls = new RemoteCalls('s', hostCall, (message) => port.post(message));
  const host = Object.fromEntries(
    HOST_METHODS.map((method) => [method, (...args: unknown[]) => hostCalls.request(method, args)]),
  ) as unknown as Remote<HostCalls>;

  const streaming = createEngine(host);
  streaming.on('status', (status) => post(event('status', status)));
  port.onMessage((value) => {
    const message = readMessage(value);
    if (message?.t === TYPES.CALL) void answer(streaming, message, post);
    else if (message?.t === TYPES.HOSTREPLY) hostCalls.settle(message);
  });
  return streaming;
}

/** No `await` may come before the engine's method, so that all calls take effect in the order of their messages. */
async function answer(
  streaming: HostedEngine,
  { method, args, reqId }: CallMessage,
  post: (message: MediaMessage) => void,
): Promise<void> {
  if (!ENGINE_METHODS.has(method)) {
    if (reqId) post(reply(reqId, undefined, `unknown method: ${method}`));
    else console.warn(`[media-process] unknown call ${method}`);
    return;
  }
  try {
    const engine = streaming as unknown as Record<string, (...args: readonly unknown[]) => unknown>;
    const result = await engine[method]?.(...args);
    if (!reqId) return;
    // An answer confirms all earlier orders, so the main process must already know what they have changed.
    streaming.tellNews();
    post(reply(reqId, result));
  } catch (error) {
    if (reqId) post(reply(reqId, undefined, errorText(error)));
    else console.error(`[media-process] ${method} threw (fire-and-forget): ${errorText(error)}`);
  }
}

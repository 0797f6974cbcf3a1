/**
 * The page's end of the bridge to the main process. The source text of `createPageEnd` runs inside pages, so the
 * function can't use anything outside itself except types.
 */
import type { BridgeHost } from '#protocol/bridge-host.ts';
import type { BridgeMessage, BridgeRequest } from './messages.ts';

export interface PageEndOptions {
  readonly launchArgs: readonly string[];
  readonly post: (request: BridgeRequest) => void;
  readonly publish: (name: string, value: unknown) => void;
  /** Raises an error in the page, as if the page's own script had failed. */
  readonly reportError: (message: string) => void;
}

export interface PageEnd {
  readonly host: BridgeHost;
  readonly receive: (message: BridgeMessage) => void;
}

export function createPageEnd({ launchArgs, post, publish, reportError }: PageEndOptions): PageEnd {
  const unanswered = new Map<number, { resolve: (answer: unknown) => void; reject: (error: Error) => void }>();
  const subscriptions = new Set<{ channel: string; listener: (payload: unknown) => void }>();
  let lastId = 0;

  const host: BridgeHost = {
    launchArgs,
    publish,
    request: (channel, argument) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        unanswered.set(lastId, { resolve, reject });
        post({ id: lastId, channel, argument });
      }),
    subscribe(channel, listener) {
      const subscription = { channel, listener };
      subscriptions.add(subscription);
      return () => void subscriptions.delete(subscription);
    },
  };

  const push = (channel: string, payload: unknown) => {
    for (const subscription of subscriptions) {
      if (subscription.channel !== channel) continue;
      try {
        subscription.listener(payload);
      } catch (error) {
        reportError(error instanceof Error ? error.message : String(error));
      }
    }
  };

  const receive = (message: BridgeMessage) => {
    if ('channel' in message) return push(message.channel, message.payload);
    const request = unanswered.get(message.id);
    unanswered.delete(message.id);
    if ('error' in message) request?.reject(new Error(message.error));
    else request?.resolve(message.answer);
  };

  return { host, receive };
}

/** Answers the requests of pages, but only of the app's own pages. */
import { errorText } from '#shared/error-text.ts';
import type { BridgeOptions, RequestHandler, Sender } from '../shell.ts';
import type { BridgeAnswer, BridgeRequest } from './messages.ts';
import { originOf } from './origin.ts';

export interface MainEnd {
  readonly handle: (channel: string, handler: RequestHandler) => void;
  /** Resolves with undefined for a page of a foreign website, which must get no answer. */
  readonly answer: (sent: unknown, from: Sender, bridge: BridgeOptions) => Promise<BridgeAnswer | undefined>;
}

export function createMainEnd(): MainEnd {
  const handlers = new Map<string, RequestHandler>();
  return {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`${channel} has a handler already`);
      handlers.set(channel, handler);
    },
    async answer(sent, from, bridge) {
      const request = readRequest(sent);
      if (!request || !isTrusted(from.url, bridge)) return undefined;
      const { id, channel, argument } = request;
      try {
        const handler = handlers.get(channel);
        if (!handler) throw new Error(`Nothing handles ${channel}`);
        return { id, answer: await handler(argument, from) };
      } catch (error) {
        return { id, error: errorText(error) };
      }
    },
  };
}

export function isTrusted(url: string, bridge: BridgeOptions): boolean {
  return bridge.origins.includes(originOf(url));
}

function readRequest(sent: unknown): BridgeRequest | undefined {
  if (typeof sent !== 'object' || sent === null) return undefined;
  const { id, channel, argument } = sent as Record<string, unknown>;
  return typeof id === 'number' && typeof channel === 'string' ? { id, channel, argument } : undefined;
}

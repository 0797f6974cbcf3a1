/**
 * Stands in for the part of the service that keeps the latest chat of the streamer's channels. The app fetches the
 * messages in pages for its own archive.
 */
import type { ChatArchiveRow } from '#shared/chatlog/row.ts';
import type { RoutedRequest } from './request.ts';

export interface ChatOfChannel {
  readonly platform: string;
  readonly channelId: string;
  /** Why the account may archive the chat of this channel, for example `owner`. */
  readonly basis: string;
  /** The messages of the channel, oldest first. */
  readonly rows: readonly ChatArchiveRow[];
}

export interface Chat {
  /** The channels whose chat the account may archive. The service refuses requests for all other channels. */
  chat: readonly ChatOfChannel[];
}

export const newChat = (): Chat => ({ chat: [] });

export const chatChannels = ({ chat }: Chat): Response =>
  Response.json({ channels: chat.map(({ platform, channelId, basis }) => ({ platform, channelId, basis })) });

/**
 * Returns a page of messages, beginning at the time `since`. The next page begins at the time of the last message and
 * repeats that message, because further messages may have the same time.
 */
export function exportChat({ chat }: Chat, { query }: RoutedRequest): Response {
  const [platform, channelId] = [query.get('platform'), query.get('channel')];
  const channel = chat.find((other) => other.platform === platform && other.channelId === channelId);
  if (!channel) return Response.json({ error: 'forbidden', reason: 'not_authorized' }, { status: 403 });
  const since = Number(query.get('since'));
  const later = channel.rows.filter(({ ts }) => ts >= since);
  const rows = later.slice(0, Number(query.get('limit')));
  return Response.json({
    basis: channel.basis,
    oldestTs: channel.rows[0]?.ts,
    rows,
    nextSince: rows.at(-1)?.ts,
    hasMore: later.length > rows.length,
  });
}

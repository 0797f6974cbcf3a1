/** The chat of the streamer's channels, which the service keeps for a while and gives out in pages for the archive. */
import type { ChatArchiveRow } from '#shared/chatlog/row.ts';
import type { RoutedRequest } from './request.ts';

export interface ChatOfChannel {
  readonly platform: string;
  readonly channelId: string;
  /** Why the account may archive this channel's chat, such as `owner`. */
  readonly basis: string;
  /** Oldest first. */
  readonly rows: readonly ChatArchiveRow[];
}

export interface Chat {
  /** The channels whose chat the account may archive. The service refuses all others. */
  chat: readonly ChatOfChannel[];
}

export const newChat = (): Chat => ({ chat: [] });

export const chatChannels = ({ chat }: Chat): Response =>
  Response.json({ channels: chat.map(({ platform, channelId, basis }) => ({ platform, channelId, basis })) });

/**
 * Messages of the same millisecond can fall on two pages, so each page begins with the messages of the time `since`.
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

/** Stands in for the service's store of recent chat, from which the app fills its own archive. */
import type { ChatArchiveRow } from '#shared/chatlog/row.ts';
import type { RoutedRequest } from './request.ts';

export interface ChatOfChannel {
  readonly platform: string;
  readonly channelId: string;
  /** Why the account may archive this chat, such as `owner`. */
  readonly basis: string;
  /** Oldest first. */
  readonly rows: readonly ChatArchiveRow[];
}

export interface Chat {
  /** Only the channels whose chat the account may archive. */
  chat: readonly ChatOfChannel[];
}

export const newChat = (): Chat => ({ chat: [] });

export const chatChannels = ({ chat }: Chat): Response =>
  Response.json({ channels: chat.map(({ platform, channelId, basis }) => ({ platform, channelId, basis })) });

/** The next page begins with the last message of this page again, because further messages may have the same time. */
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

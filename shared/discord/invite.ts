/**
 * The address with which a streamer invites the service's bot to a Discord server. Every program must build the same
 * address.
 */
import { asText, recordOf } from '../outside-data.ts';

const AUTHORIZE_URL = 'https://discord.com/oauth2/authorize';

/**
 * Discord's permission bits. They are written as powers, since a shift wraps above bit 31 and would ask for another
 * right.
 */
export const PERMISSIONS = Object.freeze({
  VIEW_CHANNEL: 2 ** 10,
  SEND_MESSAGES: 2 ** 11,
  MANAGE_MESSAGES: 2 ** 13,
  EMBED_LINKS: 2 ** 14,
  READ_MESSAGE_HISTORY: 2 ** 16,
  MANAGE_CHANNELS: 2 ** 4,
  MANAGE_ROLES: 2 ** 28,
  MANAGE_EVENTS: 2 ** 33,
});

export const INVITE_PERMISSIONS = Object.values(PERMISSIONS).reduce((sum, bit) => sum + bit, 0);

export const INVITE_SCOPES = Object.freeze(['bot', 'applications.commands'] as const);

export interface InviteOptions {
  /** The bot's Discord application. */
  readonly clientId?: unknown;
  /** The server that is picked in advance. */
  readonly guildId?: unknown;
  /** Keeps the streamer from picking another server. */
  readonly disableGuildSelect?: unknown;
}

/** Empty if there is no client id, since there is then no bot to invite. */
export function inviteUrl(options?: InviteOptions): string {
  const { clientId, guildId, disableGuildSelect } = recordOf(options);
  const client = clientId ? asText(clientId).trim() : '';
  if (!client) return '';
  const parameters = [
    `client_id=${encoded(client)}`,
    `scope=${INVITE_SCOPES.map(encoded).join('%20')}`,
    `permissions=${INVITE_PERMISSIONS}`,
  ];
  if (guildId) parameters.push(`guild_id=${encoded(asText(guildId))}`);
  if (guildId && disableGuildSelect) parameters.push('disable_guild_select=true');
  return `${AUTHORIZE_URL}?${parameters.join('&')}`;
}

/** Half a surrogate pair has no encoding and would throw. */
function encoded(text: string): string {
  return encodeURIComponent(text.replace(/\p{Surrogate}/gu, '\ufffd'));
}

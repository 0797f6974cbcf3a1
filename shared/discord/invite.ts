/** The address that adds the service's bot to a Discord server. All programs of the service must build the same one. */
import { asText, recordOf, wellFormed } from '../outside-data.ts';

const AUTHORIZE_URL = 'https://discord.com/oauth2/authorize';

/** Discord's own numbers, written as powers of 2 because JavaScript's `<<` gives wrong results for the last of them. */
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
  /** The id of the service's bot at Discord. */
  readonly clientId?: unknown;
  /** The Discord server that is already chosen when Discord's page opens. */
  readonly guildId?: unknown;
  readonly disableGuildSelect?: unknown;
}

/** Empty without a `clientId`. */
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

function encoded(text: string): string {
  return encodeURIComponent(wellFormed(text));
}

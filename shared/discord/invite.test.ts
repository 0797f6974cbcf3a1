/*
 * Checks the query of the invite address for ids of several types, and that a missing or blank
 * `clientId` gives an empty text.
 */
import { expect, test } from 'vitest';
import { inviteUrl } from './invite.ts';

/**
 * Written out instead of built from `INVITE_PERMISSIONS`, so that a changed permission or scope
 * fails here.
 */
const QUERY = 'scope=bot%20applications.commands&permissions=8858463248';

// Half an emoji would make `encodeURIComponent` throw, so it must arrive as U+FFFD, which is
// %EF%BF%BD.
test.each([
  [{ clientId: ' 123 ' }, `client_id=123&${QUERY}`],
  [{ clientId: 123, disableGuildSelect: true }, `client_id=123&${QUERY}`],
  [{ clientId: '1&a=b', guildId: ' 4\ud800' }, `client_id=1%26a%3Db&${QUERY}&guild_id=%204%EF%BF%BD`],
  [
    { clientId: '1', guildId: '456', disableGuildSelect: true },
    `client_id=1&${QUERY}&guild_id=456&disable_guild_select=true`,
  ],
])('%j invites with %s', (options, query) => expect(inviteUrl(options).split('/oauth2/authorize?')[1]).toBe(query));

test.each([undefined, {}, { clientId: 0 }, { clientId: ' \t' }])('%j gives no address', (options) => {
  expect(inviteUrl(options)).toBe('');
});

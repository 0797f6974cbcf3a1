/** The paths of the chat archive. Another of the service's programs finds the same folders by the same rules. */
import { asText } from '../outside-data.ts';

/** The account's folder name: no separator, no "..", no dot at the start. Empty if no character of the id is left. */
export function safeAccountKey(accountId: unknown): string {
  return asText(accountId ?? '')
    .replace(/[^a-zA-Z0-9._-]/g, '_')
    .replace(/\.{2,}/g, '_')
    .replace(/^\.+/, '');
}

/** `appDataDir` is the folder that all programs share, not this app's own folder in it. */
export function sharedChatlogRoot(appDataDir: string, accountId: unknown): string {
  if (!appDataDir) throw new TypeError('sharedChatlogRoot: appDataDir is required');
  const key = safeAccountKey(accountId);
  if (!key) throw new TypeError('sharedChatlogRoot: a non-empty accountId is required');
  return joinPath(appDataDir, 'Vesk', 'chatlog', key);
}

export function joinPath(folder: string, ...names: readonly string[]): string {
  const isWindows = /^([a-z]:|\\\\)/i.test(folder);
  return [folder, ...names].join(isWindows ? '\\' : '/');
}

/** The channel's key in the archive's state file. */
export function channelKey(platform: unknown, channel: unknown): string {
  return `${segment(platform)}:${segment(channel)}`;
}

/** Undefined if the names would lead out of the archive. */
export function channelFolder(root: string, platform: unknown, channel: unknown): string | undefined {
  const names = [segment(platform), segment(channel)];
  return names.some((name) => name === '.' || name === '..') ? undefined : joinPath(root, ...names);
}

/** Names that differ only in their letter case mean the same channel. */
function segment(name: unknown): string {
  return asText(name ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9._-]/g, '_');
}

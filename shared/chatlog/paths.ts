/** The paths of the stored chat. Another program of the service uses the same paths, so they must not change. */
import { asText } from '../outside-data.ts';

/** Empty if the account has no id. */
export function safeAccountKey(accountId: unknown): string {
  return asText(accountId ?? '')
    .replace(/[^a-zA-Z0-9._-]/g, '_')
    .replace(/\.{2,}/g, '_')
    .replace(/^\.+/, '');
}

/** `appDataDir` is the folder in which all programs keep their data, not only this app. */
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

/** The name of the channel in the file `state.json`. */
export function channelKey(platform: unknown, channel: unknown): string {
  return `${segment(platform)}:${segment(channel)}`;
}

/** Undefined if a name is "." or "..", which would lead to another folder. */
export function channelFolder(root: string, platform: unknown, channel: unknown): string | undefined {
  const names = [segment(platform), segment(channel)];
  return names.some((name) => name === '.' || name === '..') ? undefined : joinPath(root, ...names);
}

/** Names that differ only in upper and lower case give the same part of a path. */
function segment(name: unknown): string {
  return asText(name ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9._-]/g, '_');
}

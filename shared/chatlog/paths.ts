/** Builds the paths of the stored chat. Another program of the service uses the same paths, so they must not change. */
import { asText } from '../outside-data.ts';

/** Turns the id of an account into a safe name for its folder. Returns an empty text if the account has no id. */
export function safeAccountKey(accountId: unknown): string {
  return asText(accountId ?? '')
    .replace(/[^a-zA-Z0-9._-]/g, '_')
    .replace(/\.{2,}/g, '_')
    .replace(/^\.+/, '');
}

/**
 * Returns the folder with the chat of an account. `appDataDir` is the folder in which all programs keep their data, not
 * only this app.
 */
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

/** Returns the name under which the file `state.json` lists a channel. */
export function channelKey(platform: unknown, channel: unknown): string {
  return `${segment(platform)}:${segment(channel)}`;
}

/**
 * Returns the folder with a channel's chat. Returns undefined if a name is "." or "..", which would lead to another
 * folder.
 */
export function channelFolder(root: string, platform: unknown, channel: unknown): string | undefined {
  const names = [segment(platform), segment(channel)];
  return names.some((name) => name === '.' || name === '..') ? undefined : joinPath(root, ...names);
}

/** Turns a name into a part of a path. Names that differ only in upper and lower case give the same part. */
function segment(name: unknown): string {
  return asText(name ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9._-]/g, '_');
}

/** Saves the chat of the streamer's channels on this PC, and searches the saved chat. */
import type { ChatChannel, ChatlogRun, ChatlogStatus, ChatQuery, FoundChat } from '#protocol/bridge-records.ts';
import type { Untrusted } from '#protocol/bridge-rows.ts';
import { errorText } from '#shared/error-text.ts';
import type { Account } from '../app/account.ts';
import { openAccountArchive, type AccountArchive, type ArchiveService } from './account-archive.ts';

export type RunReason = 'startup' | 'interval' | 'focus' | 'manual';

export type ArchiverWorld = ArchiveService & Pick<Account, 'chatlogChannels'>;

export interface Archiver {
  /** Does nothing if a download is already running, in this app or in another program of the service on this PC. */
  readonly runChatlogSync: (reason: RunReason) => Promise<ChatlogRun>;
  readonly search: (query: Untrusted<ChatQuery>) => Promise<FoundChat>;
  readonly status: (channel: Untrusted<ChatChannel>) => Promise<ChatlogStatus>;
  /** To be called when the app quits, so that other programs of the service on this PC can write to the archive. */
  readonly leave: () => void;
}

export function createArchiver(world: ArchiverWorld): Archiver {
  const { chatlogAccountId, chatlogChannels } = world;
  let opened: AccountArchive | undefined;
  /** The archive whose chat is being downloaded. */
  let busy: AccountArchive | undefined;

  /** Opens the account's archive, also for a search. Undefined if nobody is signed in, or if it can't be opened. */
  const getChatlogSync = (accountId: string | null): AccountArchive | undefined => {
    if (accountId === null) return undefined;
    if (opened?.accountId === accountId) return opened;
    try {
      opened = openAccountArchive(accountId, world);
    } catch (error) {
      console.error(`[chatlog] archive unavailable: ${errorText(error)}`);
      opened = undefined;
    }
    return opened;
  };

  const pull = async ({ sync }: AccountArchive, reason: RunReason): Promise<ChatlogRun> => {
    const listed = await chatlogChannels();
    if (listed.length === 0) return { channels: 0 };
    const totals = await sync.syncAll(listed);
    const { channels, written, errors, accessEnded } = totals;
    const counts = `channels=${channels} written=${written} errors=${errors} accessEnded=${accessEnded}`;
    console.log(`[chatlog] sync (${reason}): ${counts}`);
    return totals;
  };

  return {
    async runChatlogSync(reason) {
      const accountId = await chatlogAccountId();
      if (busy) return { skipped: true };
      if (accountId === null) return { skipped: true, reason: 'no-account' };
      const account = getChatlogSync(accountId);
      if (!account) return { skipped: true };
      if (!account.acquireLease()) {
        console.log('[chatlog] another Vesk app holds the sync lease; skipping this run');
        return { skipped: true, reason: 'leased-elsewhere' };
      }
      busy = account;
      try {
        return await pull(account, reason);
      } catch (error) {
        console.error(`[chatlog] sync failed: ${errorText(error)}`);
        return { error: errorText(error) };
      } finally {
        busy = undefined;
        account.releaseLease();
      }
    },

    async search({ platform, channelId, ...options }) {
      try {
        const account = getChatlogSync(await chatlogAccountId());
        if (!account) return { ok: false, rows: [] };
        return { ok: true, rows: account.archive.search(platform, channelId, options) };
      } catch (error) {
        return { ok: false, rows: [], error: errorText(error) };
      }
    },

    async status({ platform, channelId }) {
      const account = getChatlogSync(await chatlogAccountId());
      if (!account) return { ok: false };
      const { root, archive } = account;
      const cursor = archive.getCursor(platform, channelId);
      const gaps = archive.getGaps(platform, channelId);
      return { ok: true, root, cursor, gaps, ...archive.getAccess(platform, channelId) };
    },

    leave: () => busy?.releaseLease(),
  };
}

/** Fetches the chat of channels from the service and stores it on this PC. Each run continues where the last ended. */
import { errorText } from '../error-text.ts';
import { filledText, idText, isRecord, listOf, recordOf } from '../outside-data.ts';
import type { ChatArchive } from './archive.ts';

/** For each channel in one run. The next run continues from there. */
export const MAX_PAGES = 20;
export const PAGE_LIMIT = 1000;

type PulledArchive = Pick<
  ChatArchive,
  'getCursor' | 'setCursor' | 'setBasis' | 'recordGapIfNeeded' | 'append' | 'recordAccessEnded'
>;

export interface SyncWorld {
  readonly archive: PulledArchive;
  /** If the service refuses, the error has the answer's `status` and `body`. */
  readonly apiGet: (path: string) => Promise<unknown>;
  readonly maxPages?: number;
  readonly log?: (line: string) => void;
}

/** `written` is the number of messages that were stored. */
export type ChannelSync =
  | { readonly ok: true; readonly written: number; readonly pages: number }
  | { readonly ok: false; readonly written: number; readonly error: string; readonly accessEnded?: true };

export interface SyncTotals {
  readonly channels: number;
  readonly ok: number;
  readonly errors: number;
  readonly accessEnded: number;
  readonly written: number;
}

export function createSync({ archive, apiGet, maxPages = MAX_PAGES, log = () => {} }: SyncWorld) {
  if (!archive) throw new TypeError('createSync: { archive } is required');
  if (typeof apiGet !== 'function') throw new TypeError('createSync: { apiGet } is required');

  const syncChannel = async (platform: string, channelId: string): Promise<ChannelSync> => {
    let written = 0;
    let pages = 0;
    let failure: unknown;
    const onFailure = (error: unknown) => void (failure ??= error);
    try {
      for (let hasMore = true; hasMore && pages < maxPages; pages++) {
        const page = await apiGet(exportPath(platform, channelId, archive.getCursor(platform, channelId)));
        if (!isRecord(page)) return { ok: false, written, error: 'no_data' };
        if (page.basis) archive.setBasis(platform, channelId, page.basis, onFailure);
        // The gap can't be noticed any more after `setCursor`.
        if (page.oldestTs) archive.recordGapIfNeeded(platform, channelId, page.oldestTs, onFailure);
        written += archive.append(platform, channelId, listOf(page.rows), onFailure);
        // If some messages could not be stored, the next run fetches them again.
        if (page.nextSince && !failure) archive.setCursor(platform, channelId, page.nextSince, onFailure);
        if (failure) throw failure;
        hasMore = Boolean(page.hasMore);
      }
      return { ok: true, written, pages };
    } catch (error) {
      const { status, body } = recordOf(error);
      if (status !== 403) {
        log(`[chatlog:sync] ${platform}/${channelId}: ${errorText(error)}`);
        return { ok: false, written, error: errorText(error) };
      }
      const reason = filledText(recordOf(body).reason) ?? 'not_authorized';
      log(`[chatlog:sync] access ended for ${platform}/${channelId}: ${reason}`);
      archive.recordAccessEnded(platform, channelId, reason);
      return { ok: false, written, accessEnded: true, error: reason };
    }
  };

  const syncAll = async (channels: unknown): Promise<SyncTotals> => {
    const totals = { channels: 0, ok: 0, errors: 0, accessEnded: 0, written: 0 };
    for (const channel of listOf(channels).map(recordOf)) {
      const platform = filledText(channel.platform);
      const channelId = idText(channel.channelId);
      if (!platform || !channelId) continue;
      const result = await syncChannel(platform, channelId);
      totals.channels += 1;
      totals.written += result.written;
      totals[result.ok ? 'ok' : result.accessEnded ? 'accessEnded' : 'errors'] += 1;
    }
    return totals;
  };

  return { syncChannel, syncAll, MAX_PAGES: maxPages, PAGE_LIMIT };
}

function exportPath(platform: string, channelId: string, since: number): string {
  const [from, channel] = [platform, channelId].map(encodeURIComponent);
  return `/api/chatlog/export?platform=${from}&channel=${channel}&since=${since}&limit=${PAGE_LIMIT}`;
}

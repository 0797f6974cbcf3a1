/**
 * Remembers for each channel up to which time its chat is stored, where messages are missing, and whether the service
 * still allows the account to fetch it.
 */
import { errorText } from '../error-text.ts';
import { asText, filledText, finiteNumber, listOf, recordOf } from '../outside-data.ts';
import { channelKey } from './paths.ts';
import { createStateFile, type ChannelEntry, type StateFileWorld } from './state-file.ts';

/** Without this function, a failure to store something is only logged. */
export type OnFailure = (error: unknown) => void;

const NEW_ENTRY = { lastTs: 0, gaps: [] };

export function createChannelStates(world: StateFileWorld) {
  const file = createStateFile(world);

  const entryOf = (platform: unknown, channel: unknown): ChannelEntry => {
    const channels = file.channels();
    const key = channelKey(platform, channel);
    return Object.hasOwn(channels, key) ? recordOf(channels[key]) : {};
  };

  const changeEntry = (
    [platform, channel]: readonly [platform: unknown, channel: unknown],
    members: (entry: ChannelEntry | undefined) => ChannelEntry,
    onFailure?: OnFailure,
  ) => {
    try {
      file.change(channelKey(platform, channel), members);
    } catch (error) {
      world.warn(`[chatlog:archive] state write failed: ${errorText(error)}`);
      onFailure?.(error);
    }
  };

  /** Up to which time the channel's chat is stored, in milliseconds since 1970. 0 if none is stored. */
  const getCursor = (platform: unknown, channel: unknown) => finiteNumber(entryOf(platform, channel).lastTs) ?? 0;

  return {
    getCursor,

    setCursor(platform: unknown, channel: unknown, ts: unknown, onFailure?: OnFailure): void {
      changeEntry([platform, channel], () => ({ lastTs: finiteNumber(ts) ?? 0 }), onFailure);
    },

    /**
     * If the service's oldest message is newer than the last stored message, it may have deleted messages between the
     * two. The next fetch then begins after this gap.
     */
    recordGapIfNeeded(platform: unknown, channel: unknown, serverOldestTs: unknown, onFailure?: OnFailure): boolean {
      const from = getCursor(platform, channel);
      const to = finiteNumber(serverOldestTs) ?? 0;
      if (from === 0 || to === 0 || from >= to) return false;
      const withGap = (entry?: ChannelEntry) => ({ gaps: [...listOf(entry?.gaps), { from, to }], lastTs: to });
      changeEntry([platform, channel], withGap, onFailure);
      return true;
    },

    getGaps: (platform: unknown, channel: unknown): readonly unknown[] => listOf(entryOf(platform, channel).gaps),

    /** `basis` tells why the service lets the account read the channel's chat. An earlier refusal is forgotten. */
    setBasis(platform: unknown, channel: unknown, basis: unknown, onFailure?: OnFailure): void {
      const access = { basis: asText(basis ?? ''), accessEndedAt: null, accessEndedReason: null };
      changeEntry([platform, channel], (entry) => ({ ...(!entry && NEW_ENTRY), ...access }), onFailure);
    },

    /** Messages that are already stored stay readable. */
    recordAccessEnded(platform: unknown, channel: unknown, reason?: unknown, at?: unknown): void {
      const accessEndedAt = finiteNumber(at) || Date.now();
      const accessEndedReason = asText(reason ?? '') || 'not_authorized';
      const access = { accessEndedAt, accessEndedReason };
      changeEntry([platform, channel], (entry) => ({ ...(!entry && NEW_ENTRY), ...access }));
    },

    getAccess(platform: unknown, channel: unknown) {
      const entry = entryOf(platform, channel);
      return { ...accessOf(entry), accessEndedReason: filledText(entry.accessEndedReason) ?? null };
    },

    listChannels: () =>
      Object.entries(file.channels()).map(([key, entry]) => {
        const colon = key.indexOf(':');
        return { platform: key.slice(0, colon), channelId: key.slice(colon + 1), ...accessOf(recordOf(entry)) };
      }),
  };
}

function accessOf({ basis, accessEndedAt }: ChannelEntry) {
  return { basis: asText(basis ?? ''), accessEndedAt: finiteNumber(accessEndedAt) ?? null };
}

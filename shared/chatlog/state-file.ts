/**
 * The archive's `state.json`: up to when each channel's chat was pulled, and whether it may still be pulled. Two
 * programs write this file.
 */
import { keepAside, readJsonObject } from '../json-file.ts';
import { recordOf } from '../outside-data.ts';
import type { ArchiveFs } from './files.ts';
import { joinPath } from './paths.ts';

/** The stored fields of one channel. Fields that this program doesn't know are kept. */
export type ChannelEntry = Readonly<Record<string, unknown>>;

export interface StateFileWorld {
  readonly root: string;
  readonly fs: ArchiveFs;
  readonly pid: number;
  readonly warn: (line: string) => void;
}

export interface StateFile {
  /** Throws while the file can't be read. */
  readonly channels: () => Readonly<Record<string, unknown>>;
  /**
   * Changes fields of a channel's entry: `members` gets the old entry and returns the changed fields. If `change`
   * throws, the entry is as before.
   */
  readonly change: (key: string, members: (entry: ChannelEntry | undefined) => ChannelEntry) => void;
}

export function createStateFile({ root, fs, pid, warn }: StateFileWorld): StateFile {
  const path = joinPath(root, 'state.json');
  const next = `${path}.${pid}.tmp`;
  return {
    channels: () => recordOf(readJsonObject(fs, path)?.channels),
    change(key, members) {
      const state = readJsonObject(fs, path);
      const channels = recordOf(state?.channels);
      const entry = Object.hasOwn(channels, key) ? recordOf(channels[key]) : undefined;
      const changes = members(entry);
      // Most pulls bring nothing new, and each write would wait for the disk.
      if (state && entry && Object.entries(changes).every(([name, value]) => entry[name] === value)) return;
      const changed = { ...state, channels: { ...channels, [key]: { ...entry, ...changes } } };
      try {
        fs.mkdirSync(root, { recursive: true });
        fs.writeFileSync(next, JSON.stringify(changed), { flush: true });
        if (!state) warn(`[chatlog:archive] state.json is damaged and was kept as ${keepAside(fs, path)}`);
        fs.renameSync(next, path);
      } catch (error) {
        fs.rmSync(next, { force: true });
        throw error;
      }
    },
  };
}

/** `state.json` tells how much of each channel's chat is stored. Another program of the service writes it, too. */
import { keepAside, readJsonObject } from '../json-file.ts';
import { recordOf } from '../outside-data.ts';
import type { ArchiveFs } from './files.ts';
import { joinPath } from './paths.ts';

/** Fields that the app doesn't know are kept. */
export type ChannelEntry = Readonly<Record<string, unknown>>;

export interface StateFileWorld {
  readonly root: string;
  readonly fs: ArchiveFs;
  readonly pid: number;
  readonly warn: (line: string) => void;
}

export interface StateFile {
  /** Throws if the file can't be read. */
  readonly channels: () => Readonly<Record<string, unknown>>;
  /** `members` gets the old fields and returns only what changes. If it throws an error, the file stays as it was. */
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
      // Each write would have to wait for the disk.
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

/** Keeps the files of the simulated OBS in memory, dated by the simulated clock. All other files are on the disk. */
import type fs from 'node:fs';
import type promises from 'node:fs/promises';
import { join } from 'node:path';

export const OBS_FOLDER = '/paper/obs';
/** Windows' folder `%APPDATA%`, in which the streamer's own OBS stores its scenes. */
export const ROAMING_FOLDER = `${OBS_FOLDER}/roaming`;

interface File {
  readonly text: string;
  readonly mtimeMs: number;
}

const files = new Map<string, File>();

export function eraseDisk(): void {
  files.clear();
}

const below = (folder: string) => [...files.keys()].filter((path) => path.startsWith(`${folder}/`));
const isFile = (path: string) => files.has(path);

function get(path: string): File {
  const file = files.get(path);
  if (!file) throw Object.assign(new Error(`${path} isn't there`), { code: 'ENOENT' });
  return file;
}

export const read = (path: string): string => get(path).text;
export const write = (path: string, text: string): void => void files.set(path, { text, mtimeMs: Date.now() });
export const isWritten = isFile;

const onPaper = {
  existsSync: (path: string) => isFile(path) || below(path).length > 0,
  readFileSync: read,
  writeFileSync: write,
  mkdirSync: () => undefined,
  readdirSync(folder: string, options?: { readonly withFileTypes?: boolean }) {
    const names = new Set(below(folder).map((path) => path.slice(folder.length + 1).split('/')[0] ?? ''));
    if (!options?.withFileTypes) return [...names];
    return [...names].map((name) => ({ name, isDirectory: () => !isFile(join(folder, name)) }));
  },
  statSync: (path: string, { throwIfNoEntry = true } = {}) => (throwIfNoEntry ? get(path) : files.get(path)),
  renameSync(from: string, to: string) {
    files.set(to, get(from));
    files.delete(from);
  },
  rmSync: (path: string) => [path, ...below(path)].forEach((each) => files.delete(each)),
};

type Act = (path: string, ...others: never[]) => unknown;

/** `paper` serves the files of the simulated OBS, and `real` all other files. */
function withPaper<Real extends object>(real: Real, paper: Readonly<Record<string, Act>>): Real {
  const both = Object.entries(paper).map(([name, act]) => {
    const other = (real as Readonly<Record<string, Act>>)[name] as Act;
    return [
      name,
      (path: string, ...others: never[]) => (String(path).startsWith(OBS_FOLDER) ? act : other)(path, ...others),
    ];
  });
  return { ...real, ...(Object.fromEntries(both) as Partial<Real>) };
}

export const withPaperDisk = (real: typeof fs): typeof fs => withPaper(real, onPaper);
export const withPaperDiskAsync = (real: typeof promises): typeof promises =>
  withPaper(real, {
    readFile: async (path) => read(path),
    writeFile: async (path, text) => write(path, text),
    readdir: async (path) => onPaper.readdirSync(path),
  });

import * as nodeFs from 'node:fs';
import { existsSync, mkdirSync, readFileSync, readlinkSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { lay, temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { ensureInvertedRoot, type InvertedRootFs, targetHasProfile } from './inverted-root.ts';

let folder: string;
let installed: string;
let root: string;

const PROFILE = 'obs-studio/global.ini';
const profileIn = (config: string) =>
  existsSync(join(config, PROFILE)) ? readFileSync(join(config, PROFILE), 'utf8') : undefined;

beforeEach(() => {
  folder = temporaryFolder();
  installed = join(folder, 'install/obs');
  root = join(folder, 'data/obs-root');
  lay(join(installed, 'bin/64bit/obs64.exe'), 'obs');
  for (const name of ['data', 'obs-plugins']) mkdirSync(join(installed, name));
});

test('OBS runs from a root that links to the installed program, and a second start changes nothing', () => {
  expect(ensureInvertedRoot(installed, root)).toEqual({
    ok: true,
    baseDir: root,
    actions: ['link:bin', 'link:data', 'link:obs-plugins'],
  });
  expect(readFileSync(join(root, 'bin/64bit/obs64.exe'), 'utf8')).toBe('obs');
  expect(ensureInvertedRoot(`${installed}/`, root).actions).toEqual([]);
});

test('links are renewed after the install folder moved, and a real folder in their place is set aside', () => {
  mkdirSync(root, { recursive: true });
  symlinkSync(join(folder, 'old/bin'), join(root, 'bin'));
  lay(join(root, 'data/mine'), 'mine');
  lay(join(root, 'data.displaced/older'), 'older');
  expect(ensureInvertedRoot(installed, root).actions).toEqual(['relink:bin', 'displace:data', 'link:obs-plugins']);
  expect(readlinkSync(join(root, 'bin'))).toBe(join(installed, 'bin'));
  expect(readFileSync(join(root, 'data.displaced/mine'), 'utf8')).toBe('mine');
  expect(existsSync(join(root, 'data.displaced/older'))).toBe(false);
});

/** Each profile holds its place's name. The profile "linked" lies outside of the installed OBS, which links to it. */
function layProfiles(places: readonly string[]): void {
  if (places.includes('root')) lay(join(root, 'config', PROFILE), 'root');
  if (places.includes('legacy')) lay(join(folder, 'legacy', PROFILE), 'legacy');
  if (places.includes('physical')) lay(join(installed, 'config', PROFILE), 'physical');
  if (!places.includes('linked')) return;
  lay(join(folder, 'linked', PROFILE), 'linked');
  symlinkSync(join(folder, 'linked'), join(installed, 'config'));
}

test.each([
  [['root', 'legacy', 'physical'], 'root', []],
  [['linked', 'legacy'], 'linked', ['migrate:junction-target', 'retire-install-junction']],
  [['legacy', 'physical'], 'legacy', ['migrate:legacy']],
  [['physical'], 'physical', ['migrate:physical']],
  [[], undefined, []],
])('with profiles in %j, OBS gets the profile from "%s"', (places, expected, steps) => {
  layProfiles(places);
  // A crashed OBS left this file behind. A single file is not an OBS profile.
  lay(join(root, 'config/obs-studio/left-by-a-crash'), '');
  const { ok, actions } = ensureInvertedRoot(installed, root, { legacyTargetDir: join(folder, 'legacy') });
  expect([ok, ...actions.slice(3)]).toEqual([true, ...steps]);
  expect(profileIn(join(root, 'config'))).toBe(expected);
});

const OPERATIONS = [
  'cpSync',
  'lstatSync',
  'mkdirSync',
  'readlinkSync',
  'renameSync',
  'rmSync',
  'rmdirSync',
  'symlinkSync',
  'unlinkSync',
] as const;

/** The real file system, in which `count` operations fail in a row, beginning with operation number `first`. */
function failingFs(first: number, count: number): { fs: InvertedRootFs; calls: () => number } {
  let calls = 0;
  const failing = OPERATIONS.map((name) => [
    name,
    (...args: unknown[]) => {
      calls += 1;
      if (calls >= first && calls < first + count) throw Object.assign(new Error('busy'), { code: 'EBUSY' });
      return (nodeFs[name] as (...operands: unknown[]) => unknown)(...args);
    },
  ]);
  return { fs: Object.fromEntries(failing) as InvertedRootFs, calls: () => calls };
}

test.each(['root', 'linked', 'legacy', 'physical'])(
  'whichever file operation fails, the next start finds the whole profile from "%s"',
  (place) => {
    for (const count of [1, 2, Infinity]) {
      let isOver = false;
      for (let first = 1; !isOver; first++) {
        nodeFs.rmSync(folder, { recursive: true, force: true });
        for (const name of ['bin', 'data', 'obs-plugins']) mkdirSync(join(installed, name), { recursive: true });
        layProfiles([place]);
        const options = { legacyTargetDir: join(folder, 'legacy') };
        const { fs, calls } = failingFs(first, count);
        ensureInvertedRoot(installed, root, { ...options, fs });
        isOver = calls() < first;
        expect(ensureInvertedRoot(installed, root, options).ok).toBe(true);
        expect(profileIn(join(root, 'config')), `operation ${first}, ${count} in a row`).toBe(place);
      }
    }
  },
);

test('a folder that cannot be read counts as a folder without a profile', () => {
  layProfiles(['legacy']);
  const legacy = join(folder, 'legacy');
  expect(targetHasProfile(legacy)).toBe(true);
  expect(targetHasProfile(legacy, failingFs(1, Infinity).fs)).toBe(false);
});

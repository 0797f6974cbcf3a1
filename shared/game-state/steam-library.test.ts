import { expect, test } from 'vitest';
import { cs2CfgTargets, dota2CfgTargets, parseLibraryFolders, steamRootCandidates } from './steam-library.ts';

const vdf = (...paths: string[]) => `"libraryfolders"
{
${paths
  .map(
    (path, index) => `\t"${index}"
\t{
\t\t"path"\t\t"${path.replaceAll('\\', '\\\\')}"
\t\t"apps"
\t\t{
\t\t\t"730"\t\t"39219412345"
\t\t}
\t}`,
  )
  .join('\n')}
}`;

test.each([
  [
    ['C:\\Program Files (x86)\\Steam', 'D:\\Games\\Steam\\'],
    ['C:\\Program Files (x86)\\Steam', 'D:\\Games\\Steam'],
  ],
  [
    ['D:', 'E:\\', 'D:\\//'],
    ['D:\\', 'E:\\'],
  ],
  [['\\\\server\\games'], ['\\\\server\\games']],
  [
    ['/', '/home/me/games/', '\\\\', ' '],
    ['/', '/home/me/games'],
  ],
  [
    ['C:\\A', 'c:\\a', 'C:\\A'],
    ['C:\\A', 'c:\\a'],
  ],
  [['x'.repeat(512), 'x'.repeat(513), 'a\tb'], ['x'.repeat(512)]],
])('libraries %j', (paths, roots) => {
  expect(parseLibraryFolders(vdf(...paths))).toEqual(roots);
  expect(parseLibraryFolders(vdf(...paths).replaceAll('"path"', '"PATH"'))).toEqual(roots);
});

test('only the beginning of a huge file is read, and a file in the old format gives no libraries', () => {
  const many = Array.from({ length: 40 }, (_, index) => `/library/${index}`);
  expect(parseLibraryFolders(vdf(...many))).toEqual(many.slice(0, 32));
  expect(parseLibraryFolders(' '.repeat(262_144) + vdf('/late'))).toEqual([]);
  expect(parseLibraryFolders('"LibraryFolders"\n{\n\t"1"\t\t"D:\\\\Games"\n}')).toEqual([]);
});

test('config folders keep the path separator of their library', () => {
  expect(cs2CfgTargets(['D:\\', 'D:\\\\', '', '/games/'])).toEqual([
    'D:\\steamapps\\common\\Counter-Strike Global Offensive\\game\\csgo\\cfg',
    '/games/steamapps/common/Counter-Strike Global Offensive/game/csgo/cfg',
  ]);
  expect(dota2CfgTargets(['/', ...Array<string>(31).fill('/'), '/late'])).toEqual([
    '/steamapps/common/dota 2 beta/game/dota/cfg/gamestate_integration',
  ]);
});

test.each([
  [
    'win32',
    { 'ProgramFiles(x86)': 'D:\\Programs (x86)\\', ProgramFiles: 'D:\\Programs' },
    ['D:\\Programs (x86)\\Steam', 'D:\\Programs\\Steam', 'C:\\Program Files (x86)\\Steam'],
  ],
  ['win32', {}, ['C:\\Program Files (x86)\\Steam']],
  ['linux', { HOME: '/home/me' }, ['/home/me/.steam/steam']],
  ['darwin', { HOME: '/Users/me' }, ['/Users/me/Library/Application Support/Steam']],
  ['linux', {}, []],
  ['freebsd', { HOME: '/home/me' }, []],
])('Steam on %s with %j is looked for in %j', (platform, env, roots) => {
  expect(steamRootCandidates({ platform, env })).toEqual(roots);
});

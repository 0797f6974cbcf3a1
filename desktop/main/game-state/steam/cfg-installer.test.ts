/*
 * Runs the Steam setup against real temporary folders that are laid out like Steam libraries, and
 * checks both the returned result and what lies on the disk afterwards. The early tests write
 * configs for one Steam folder and its listed libraries; later ones merge such results, read the
 * registry through a fake program, and run the whole setup with a disk that hangs. Files are
 * replaced by fakes just where a real disk can't easily produce the failure.
 */
import { linkSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { mergeInstalls, nothingInstalled, realFiles, writeCs2Cfg, writeDota2Cfg } from './cfg-installer.ts';
import { parseSteamRegistryOutput, readSteamRegistry } from './registry.ts';
import { setUpSteamGames } from './setup.ts';

const GSI = { port: 30_599, token: 'a-token', log: () => {} };
const CS2 = 'steamapps/common/Counter-Strike Global Offensive/game/csgo/cfg';
const DOTA2 = 'steamapps/common/dota 2 beta/game/dota/cfg';
const FILE = 'gamestate_integration_vesk.cfg';

/**
 * Lays out a Steam folder with the given game folders and a list that names the other libraries,
 * as in "0" { "path" "/some/library" }. The Steam folder itself isn't in that list, so the tests
 * also show that the installer adds it.
 */
function laySteam(games: readonly string[], libraries: readonly string[] = []): string {
  const root = temporaryFolder();
  for (const game of games) mkdirSync(join(root, game), { recursive: true });
  mkdirSync(join(root, 'config'));
  const named = libraries.map((path, index) => `"${index}" { "path" "${path}" }`);
  writeFileSync(join(root, 'config/libraryfolders.vdf'), `"libraryfolders" { ${named.join('\n')} }`);
  return root;
}

test('the config is written into every copy of the game, and only if it has changed', () => {
  const library = laySteam([CS2]);
  const steamRoot = laySteam([], [library]);
  const target = join(library, CS2, FILE);
  // The slash at the end must not show up in the candidates, which are the same as in the later
  // call without it.
  const first = writeCs2Cfg({ ...GSI, steamRoot: `${steamRoot}/` });
  // The Steam folder has no copy of CS2. It is still a candidate, but counts neither as written
  // nor as failed, so the reason stays null.
  const found = {
    ok: true,
    reason: null,
    title: 'cs2',
    failed: [],
    candidates: [join(steamRoot, CS2), join(library, CS2)],
  };
  expect(first).toMatchObject({ ...found, written: [target], skipped: [], needsRestart: true });
  expect(readFileSync(target, 'utf8')).toContain('"http://127.0.0.1:30599/gsi"');
  const before = statSync(target).mtimeMs;
  expect(writeCs2Cfg({ ...GSI, steamRoot })).toMatchObject({
    ...found,
    written: [],
    skipped: [target],
    needsRestart: false,
  });
  expect(statSync(target).mtimeMs).toBe(before);
  // 30600 has as many digits as 30599, so the size of the file stays the same and the installer
  // has to compare the content to notice the change.
  expect(writeCs2Cfg({ ...GSI, steamRoot, port: 30_600 })).toMatchObject({ written: [target], needsRestart: true });
});

test('a link in the place of the config is replaced, and its target stays as it was', () => {
  const steamRoot = laySteam([CS2]);
  const diary = join(steamRoot, 'diary');
  const target = join(steamRoot, CS2, FILE);
  writeFileSync(diary, 'dear diary');
  // Hard links share the content of the diary, so writing through either name would change it. The
  // second name must be gone afterwards too, as the folder may hold nothing but the config.
  for (const link of [target, `${target}.new`]) linkSync(diary, link);
  expect(writeCs2Cfg({ ...GSI, steamRoot })).toMatchObject({ ok: true, written: [target] });
  expect([readFileSync(diary, 'utf8'), readdirSync(join(steamRoot, CS2))]).toEqual(['dear diary', [FILE]]);
});

test('the missing config folder of Dota 2 is created, but not in a library without the game', () => {
  const library = laySteam([CS2]);
  const steamRoot = laySteam([DOTA2], [library]);
  const target = join(steamRoot, DOTA2, 'gamestate_integration', FILE);
  expect(writeDota2Cfg({ ...GSI, steamRoot })).toMatchObject({ ok: true, reason: null, written: [target] });
  // Creating the config folder also creates its missing parents. Without the check for the game's
  // own folder first, this library would get an empty Dota 2 folder.
  expect(readdirSync(join(library, 'steamapps/common'))).toEqual(['Counter-Strike Global Offensive']);
});

test.each([
  ['one of two folders', [CS2], 'partial', true],
  ['the only folder', [], 'all_failed', false],
])('%s refuses the file', (_case, games, reason, ok) => {
  // A folder has the name of the config file, so the file can't be written.
  const library = laySteam([`${CS2}/${FILE}`]);
  // In the first case this folder has a copy of CS2 that accepts the file, so one success and one
  // failure make "partial". In the second it has none and is passed over, so the failure stands
  // alone.
  const steamRoot = laySteam(games, [library]);
  const lines: string[] = [];
  const result = writeCs2Cfg({ ...GSI, steamRoot, log: (line) => lines.push(line) });
  const target = join(library, CS2, FILE);
  expect(result).toMatchObject({ ok, reason, failed: [{ target, reason: expect.stringContaining('EISDIR') }] });
  expect(lines).toEqual([expect.stringContaining(`[gsi-cfg] cs2: ${target} failed: EISDIR`)]);
});

test('a setup that fails before any game is found gives its reason', () => {
  const steamRoot = laySteam([]);
  expect(writeCs2Cfg({ ...GSI, steamRoot })).toMatchObject({ ok: false, reason: 'no_install', failed: [] });
  // A blank path yields no candidates, unlike the empty Steam folder above, which yields one
  // without a game in it.
  expect(writeCs2Cfg({ ...GSI, steamRoot: ' ' })).toMatchObject({ ok: false, reason: 'no_library', candidates: [] });
  // The config is built before any disk is touched, so a bad port must be refused without a single
  // call of this fake.
  const fsImpl = { ...realFiles, statSync: vi.fn() };
  const refused = writeCs2Cfg({ ...GSI, steamRoot, port: 0, fsImpl });
  expect(refused).toMatchObject({ ok: false, reason: 'bad_cfg', message: expect.stringContaining('port must be') });
  expect(fsImpl.statSync).not.toHaveBeenCalled();
  // An error other than "not found" doesn't prove that the game is absent, so it counts as a
  // failure and not as "no_install". The same error while reading the list of libraries is
  // ignored, and the Steam folder itself remains as a candidate.
  const denied = () => {
    throw Object.assign(new Error('EACCES: no'), { code: 'EACCES' });
  };
  expect(writeCs2Cfg({ ...GSI, steamRoot, fsImpl: { ...realFiles, statSync: denied } }).reason).toBe('all_failed');
});

test('a list of libraries that is far too large is not read', () => {
  const library = laySteam([CS2]);
  const steamRoot = laySteam([], [library]);
  const vdf = join(steamRoot, 'config/libraryfolders.vdf');
  const text = readFileSync(vdf, 'utf8');
  // Spaces at the end don't change the meaning of the list. At 262144 bytes it is still read; one
  // byte more and the library with CS2 stays unknown, which leaves the Steam folder without a
  // game.
  writeFileSync(vdf, text.padEnd(262_144));
  expect(writeCs2Cfg({ ...GSI, steamRoot }).ok).toBe(true);
  writeFileSync(vdf, text.padEnd(262_145));
  expect(writeCs2Cfg({ ...GSI, steamRoot }).reason).toBe('no_install');
});

const done = { ...nothingInstalled('cs2'), ok: true, reason: null, written: ['a'], notice: 'Restart' };
const failed = [{ target: 'b', reason: 'full' }];
const outcome = (reason: 'no_install' | 'all_failed' | 'error' | 'bad_cfg', more = {}) => ({
  ...nothingInstalled('cs2'),
  reason,
  ...more,
});

// Without any success, the reason with the highest rank wins, wherever it stands: "all_failed"
// beats "no_install", and "bad_cfg" beats both. After a success, "error" comes before "partial",
// and "no_install" is dropped. An empty list falls back to the lowest rank.
test.each([
  [[], false, 'no_library'],
  [[done, outcome('no_install')], true, null],
  [[done, outcome('all_failed', { failed })], true, 'partial'],
  [[done, outcome('error')], true, 'error'],
  [[outcome('no_install'), outcome('all_failed', { failed })], false, 'all_failed'],
  [[outcome('bad_cfg'), outcome('no_install')], false, 'bad_cfg'],
])('the results for several Steam folders are merged into one', (results, ok, reason) => {
  const merged = mergeInstalls('cs2', results);
  // In these cases "done" is the one result with a written file and a notice, so the restart goes
  // together with success.
  expect(merged).toMatchObject({ ok, reason, title: 'cs2', needsRestart: ok, notice: ok ? 'Restart' : '' });
});

// The folder may contain spaces, but those after it are cut off. The name of the value matches in
// any case, and output without the value gives an empty text.
test.each([
  [
    '\r\nHKEY_CURRENT_USER\\Software\\Valve\\Steam\r\n    SteamPath    REG_SZ    d:/my games/steam  \r\n\r\n',
    'd:/my games/steam',
  ],
  ['    steampath    REG_EXPAND_SZ    C:\\Steam', 'C:\\Steam'],
  ['HKEY_CURRENT_USER\\Software\\Valve\\Steam\r\n', ''],
  [`${' '.repeat(8192)}\n    SteamPath    REG_SZ    C:\\Steam`, ''],
])('reads the Steam folder from the registry output %j', (output, folder) => {
  expect(parseSteamRegistryOutput(output, 'SteamPath')).toBe(folder);
});

test('the registry is asked for the Steam folder of this user, then of the PC, and may lack either', () => {
  const asked: string[] = [];
  const roots = readSteamRegistry((program, args, { timeout }) => {
    asked.push([program, ...args, timeout].join(' '));
    // The failed first query must not end the search: the folder of the PC is still asked for and
    // is the one root returned.
    if (asked.length === 1) throw new Error('exit code 1');
    return '    InstallPath    REG_SZ    C:\\Steam\r\n';
  });
  expect(roots).toEqual(['C:\\Steam']);
  expect(asked).toEqual([
    'reg query HKCU\\Software\\Valve\\Steam /v SteamPath 5000',
    'reg query HKLM\\SOFTWARE\\WOW6432Node\\Valve\\Steam /v InstallPath 5000',
  ]);
});

test('a Steam folder with letters that the console cannot show is read from an export of the registry', () => {
  // The third argument of the export is the file to write, so the fake fills it like the real
  // program: UTF-16 with a byte order mark, and each backslash doubled.
  const roots = readSteamRegistry((_program, [order, , file = '']) => {
    if (order === 'query') return '    SteamPath    REG_SZ    c:/????/steam\r\n';
    writeFileSync(file, '\uFEFF[HKEY_CURRENT_USER]\r\n"SteamPath"="c:\\\\Игры\\\\steam"\r\n', 'utf16le');
    return '';
  });
  expect(roots[0]).toBe('c:\\Игры\\steam');
});

test('a disk that does not answer is skipped: other libraries are set up, and no game counts as failed', async () => {
  const [asleep, awake] = [laySteam([CS2]), laySteam([CS2])];
  const home = temporaryFolder();
  mkdirSync(join(home, '.steam/steam/steamapps'), { recursive: true });
  // Uses the second of the two places for the list; the first is missing here, which is no error.
  writeFileSync(join(home, '.steam/steam/steamapps/libraryfolders.vdf'), `"path" "${asleep}" "path" "${awake}"`);
  const world = {
    env: { HOME: home },
    // The promise for the sleeping disk never settles, so the setup can go on only because of the
    // limit of 50 ms.
    touch: (path: string) => (path === asleep ? new Promise(() => {}) : Promise.resolve()),
    diskLimitMs: 50,
  };
  const lines: string[] = [];
  const { cs2, dota2 } = await setUpSteamGames({ ...GSI, platform: 'linux' }, (line) => lines.push(line), world);
  expect(cs2).toMatchObject({ ok: true, reason: null, written: [join(awake, CS2, FILE)] });
  expect(dota2).toMatchObject({ ok: false, reason: 'no_install' });
  // The skipped disk leaves one line in the log, and the missing Dota 2 adds none.
  expect(lines).toEqual([expect.stringContaining(asleep)]);
});

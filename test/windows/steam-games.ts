import { execFileSync } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { windowsProgram } from '#platform/os/windows-program.ts';
import { setUpSteamGames } from '../../desktop/main/game-state/steam/setup.ts';
import { laySteam } from '../../dev/games/steam-folder.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const KEY = 'HKCU\\Software\\Valve\\Steam';
const reg = (...args: string[]) => execFileSync(windowsProgram('reg.exe'), args, { stdio: 'ignore' });

test("the app finds Steam with the help of the registry, and sets up Steam's games once", async () => {
  const folder = temporaryFolder();
  const steamRoot = join(folder, 'Steam Игры');
  const { cs2, dota2 } = laySteam(steamRoot, join(folder, 'Bücherei'));
  // Steam stores the path with slashes and in lower case.
  reg('add', KEY, '/v', 'SteamPath', '/d', steamRoot.replaceAll('\\', '/').toLowerCase(), '/f');
  onTestFinished(() => void reg('delete', KEY, '/f'));

  const setUp = () => setUpSteamGames({ platform: 'win32', port: 30_599, token: 'a-token' }, console.log);
  const files = [
    join(cs2, 'game/csgo/cfg/gamestate_integration_vesk.cfg'),
    join(dota2, 'game/dota/cfg/gamestate_integration/gamestate_integration_vesk.cfg'),
  ] as const;
  const first = await setUp();
  expect(first).toMatchObject({
    cs2: { reason: null, written: [files[0]] },
    dota2: { reason: null, written: [files[1]] },
  });
  expect(readFileSync(files[0], 'utf8')).toMatch(/^"Vesk Ad Manager"\n/);
  const written = files.map((file) => statSync(file).mtimeMs);
  expect(await setUp()).toMatchObject({
    cs2: { written: [], skipped: [files[0]], needsRestart: false },
    dota2: { written: [], skipped: [files[1]] },
  });
  expect(files.map((file) => statSync(file).mtimeMs)).toEqual(written);
});

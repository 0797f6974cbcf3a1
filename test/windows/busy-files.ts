/** Virus scanners read every new file, and Windows refuses to replace a file while another program reads it. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createPreferences } from '../../desktop/main/app/preferences.ts';
import { readSteamRegistry } from '../../desktop/main/game-state/steam/registry.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

test('the app can replace its file of preferences while another program reads the file', async () => {
  const folder = temporaryFolder();
  const { readPrefs, writePref } = createPreferences(folder);
  writePref('obsAtLaunch', false);
  const hold = `const file = fs.openSync(process.argv[1]); console.log('open'); setTimeout(fs.closeSync, 300, file)`;
  const scanner = spawn(process.execPath, ['-e', hold, join(folder, 'app-prefs.json')]);
  await once(scanner.stdout, 'data');
  writePref('ranAt', 1);
  expect(readPrefs()).toEqual({ obsAtLaunch: false, ranAt: 1 });
  expect(readdirSync(folder)).toEqual(['app-prefs.json']);
});

test('the app finds Steam even if another program still reads the file with the exported registry', () => {
  const scanned: number[] = [];
  const roots = readSteamRegistry((_program, [order, , file = '']) => {
    if (order === 'query') return '    SteamPath    REG_SZ    c:/????/steam\r\n';
    writeFileSync(file, '"SteamPath"="c:\\\\Игры\\\\steam"\r\n', 'utf16le');
    scanned.push(openSync(file, 'r'));
    return '';
  });
  scanned.forEach((file) => closeSync(file));
  expect(roots[0]).toBe('c:\\Игры\\steam');
});

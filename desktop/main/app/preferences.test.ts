import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createPreferences } from './preferences.ts';

let folder: string;
let path: string;
beforeEach(() => {
  folder = temporaryFolder();
  path = join(folder, 'app-prefs.json');
});

test('a write keeps every other key, even a key that this version does not know', () => {
  const { readPrefs, writePref } = createPreferences(folder);
  expect(readPrefs()).toEqual({});
  writePref('obsAtLaunch', false);
  writeFileSync(path, '{"obsAtLaunch":false,"fromTheFuture":[1]}');
  writePref('autoLaunchInitialized', true);
  expect(readFileSync(path, 'utf8')).toBe('{"obsAtLaunch":false,"fromTheFuture":[1],"autoLaunchInitialized":true}');
  expect(readdirSync(folder)).toEqual(['app-prefs.json']);
});

test.each(['{"obsWebsocketSecret":"abc', '[1]', 'null', ''])('a damaged file (%j) gets another name', (damaged) => {
  const { readPrefs, writePref } = createPreferences(folder);
  writeFileSync(path, damaged);
  expect(readPrefs()).toEqual({});
  writePref('obsAtLaunch', true);
  expect(readPrefs()).toEqual({ obsAtLaunch: true });
  const [kept = ''] = readdirSync(folder).filter((name) => name.includes('damaged'));
  expect(readFileSync(join(folder, kept), 'utf8')).toBe(damaged);
});

test('a file that cannot be read now is left as it is', () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  mkdirSync(path); // The preferences can't be read, since a folder has the name of their file.
  const { readPrefs, writePref } = createPreferences(folder);
  expect(readPrefs()).toEqual({});
  writePref('obsAtLaunch', true);
  expect(error).toHaveBeenCalledWith(expect.stringContaining('[prefs] write failed: '));
  expect(readdirSync(folder)).toEqual(['app-prefs.json']);
});

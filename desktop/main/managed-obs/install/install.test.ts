import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { lay, temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { prepareInstall, type InstallWorld } from './install.ts';
import { ensureInstanceMirror } from './instance-mirror.ts';
import { reapManagedObs, reapMatches } from './reaper.ts';

function createWorld(changes: Partial<InstallWorld> = {}) {
  const folder = temporaryFolder();
  const world: InstallWorld = {
    resourcesDir: join(folder, 'resources'),
    codeDir: join(folder, 'code'),
    userDataDir: join(folder, 'data'),
    isStoreBuild: false,
    relocatesConfig: true,
    ...changes,
  };
  lay(join(folder, 'resources/obs/bin/64bit/obs64.exe'), 'obs');
  return { folder, world };
}

test.each([
  ['an installed app', {}, 'data/obs-root', 'resources/obs'],
  ['a Store package', { isStoreBuild: true }, 'data/obs-root', 'data/obs'],
  ['a development tree', { resourcesDir: undefined }, 'data/obs-root', 'code/vendor/obs'],
  ['an app that keeps the profile in place', { relocatesConfig: false }, 'resources/obs', 'resources/obs'],
])('%s finds its OBS folders', async (_, changes, baseDir, physicalBaseDir) => {
  const { folder, world } = createWorld(changes);
  expect(await prepareInstall(world)).toEqual({
    baseDir: join(folder, baseDir),
    physicalBaseDir: join(folder, physicalBaseDir),
  });
});

test('an interrupted copy of the Store package is made again and keeps the profile in it', async () => {
  const { folder, world } = createWorld({ isStoreBuild: true, relocatesConfig: false });
  lay(join(folder, 'resources/obs/config/obs-studio/global.ini'), 'new');
  lay(join(folder, 'data/obs.tmp/bin/64bit/obs64.exe'), 'half');
  lay(join(folder, 'data/obs/config/obs-studio/global.ini'), "the streamer's");
  await prepareInstall(world);
  expect(readFileSync(join(folder, 'data/obs/bin/64bit/obs64.exe'), 'utf8')).toBe('obs');
  expect(readFileSync(join(folder, 'data/obs/config/obs-studio/global.ini'), 'utf8')).toBe("the streamer's");
  expect(readdirSync(join(folder, 'data'))).toEqual(['obs']);
});

test('a copy of OBS for the portrait studio leaves out what a running OBS locks', async () => {
  const folder = temporaryFolder();
  const [base, target] = [join(folder, 'root'), join(folder, 'obs-obs-portrait')];
  lay(join(folder, 'installed/64bit/obs64.exe'), 'obs');
  lay(join(base, 'data/deep/config/file'));
  lay(join(base, 'config/obs-studio/global.ini'), 'settings');
  lay(join(base, 'config/obs-studio/plugin_config/obs-browser/Cookies'));
  symlinkSync(join(folder, 'installed'), join(base, 'bin'));
  lay(join(target, 'bin/64bit/obs64.exe'), 'of a copy that was cut short');
  lay(`${target}.tmp-1/left`);

  expect(await ensureInstanceMirror(base, target)).toBe(target);
  expect(lstatSync(join(target, 'bin')).isDirectory()).toBe(true);
  expect(readFileSync(join(target, 'bin/64bit/obs64.exe'), 'utf8')).toBe('obs');
  expect(existsSync(join(target, 'data/deep/config/file'))).toBe(true);
  expect(readdirSync(join(target, 'config/obs-studio'))).toEqual(['global.ini']);
  expect(readdirSync(folder).toSorted()).toEqual(['installed', 'obs-obs-portrait', 'root']);

  rmSync(base, { recursive: true });
  expect(await ensureInstanceMirror(base, target)).toBe(target);
});

test.each([
  ['C:\\P\\obs', 'c:/p/OBS/bin/64bit/obs64.exe', true],
  ['C:\\P\\obs\\/', 'C:\\P\\obs\\bin\\64bit\\obs64.exe', true],
  ['C:\\P\\obs', 'C:\\P\\obs-obs-portrait\\bin\\64bit\\obs64.exe', false],
  ['C:\\P\\obs-obs-portrait', 'C:\\P\\obs\\bin\\64bit\\obs64.exe', false],
  ['', 'C:\\P\\obs\\bin\\64bit\\obs64.exe', false],
])('the OBS folder "%s" holds the program "%s": %s', (baseDir, exePath, expected) => {
  expect(reapMatches(baseDir, exePath)).toBe(expected);
});

test.runIf(process.platform === 'linux')('the reaper ends only programs in the OBS folder', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const folder = temporaryFolder();
  const start = (path: string) => {
    const child = spawn('/bin/sleep', ['60'], { argv0: join(folder, path), stdio: 'ignore' });
    onTestFinished(() => void child.kill());
    return child;
  };
  const [ours, neighbour] = [start('obs [1]/bin/64bit/obs64.exe'), start('obs [1]-obs-portrait/bin/64bit/obs64.exe')];
  await Promise.all([once(ours, 'spawn'), once(neighbour, 'spawn')]);
  const ended = once(ours, 'exit');
  await reapManagedObs([join(folder, 'obs [1]')]);
  expect(await ended).toEqual([null, 'SIGKILL']);
  expect(neighbour.exitCode ?? neighbour.signalCode).toBeNull();
});

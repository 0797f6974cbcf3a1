import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { powerShellPath } from '#platform/os/powershell.ts';
import { eventually } from '../../../test/support/eventually.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createStreamerObsProcess } from './running.ts';
import { filesIn, layRoamingFolder } from './testing/roaming-folder.ts';

const layProgram = (path: string, script: string): void => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
};

/** A stand-in for PowerShell that writes its arguments to the file `called`, and prints the file `prints`. */
function layPowershell(): string {
  const folder = temporaryFolder();
  // `called` is replaced in one step, because the app may start PowerShell again while the test reads the file.
  const note = `printf '%s\\n' "$VESK_FOLDERS" "$@" >called.$$; mv called.$$ called`;
  // The path of PowerShell contains backslashes. On Linux they are part of a file's name, so the stand-in is a single
  // file in `folder`.
  const windows = join(folder, 'windows');
  layProgram(powerShellPath(windows), `cd ${folder}; ${note}; cat prints`);
  writeFileSync(join(folder, 'prints'), '');
  vi.stubEnv('SystemRoot', windows);
  vi.stubEnv('ProgramFiles', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  return folder;
}

test('sees the streamer start and end their OBS', async () => {
  const folder = layPowershell();
  const onEnded = vi.fn();
  const { startUserObsWatch, isUserObsRunning } = createStreamerObsProcess(
    ["C:\\Vesk's $(app)", 'D:\\Data'],
    true,
    onEnded,
  );
  expect(isUserObsRunning()).toBe(false);
  const watch = new AbortController();
  onTestFinished(() => watch.abort());
  startUserObsWatch(watch.signal, 20);
  for (const [prints, running] of [
    ['1\r\n', true],
    ['0\r\n', false],
    ['12', true],
    ['no such class', false],
  ] as const) {
    writeFileSync(join(folder, 'prints'), prints);
    await eventually(() => isUserObsRunning() === running);
  }
  // The checks every 20 ms may overlap, so the app may report an end of OBS more than once.
  expect(onEnded.mock.calls.length).toBeGreaterThanOrEqual(2);
  const [folders, noProfile, command, ...script] = readFileSync(join(folder, 'called'), 'utf8').split('\n');
  expect([folders, noProfile, command]).toEqual(["C:\\Vesk's $(app)|D:\\Data", '-NoProfile', '-Command']);
  expect(script.join()).not.toMatch(/Vesk's|"/);
});

test('OBS doesn’t ask about its safe mode after the app has ended it by force', async () => {
  const folder = layPowershell();
  const roaming = layRoamingFolder({ 'obs-studio/.sentinel/run_1': '', 'obs-studio/global.ini': '' });
  const { restartUserObs } = createStreamerObsProcess([], true);
  writeFileSync(join(folder, 'prints'), '0\r\n');
  await restartUserObs();
  expect(Object.keys(filesIn(roaming))).toHaveLength(2);
  writeFileSync(join(folder, 'prints'), '1\r\n');
  await restartUserObs();
  expect(Object.keys(filesIn(roaming))).toEqual(['obs-studio/global.ini']);
});

test('restarts the streamer’s OBS in its own folder, minimized to the tray', async () => {
  const folder = layPowershell();
  const { restartUserObs } = createStreamerObsProcess([], true);
  expect(await restartUserObs()).toEqual({ ok: true, relaunched: false });
  const program = join(folder, 'obs-studio/bin/64bit/obs64.exe');
  layProgram(program, 'echo "$PWD $@" >started');
  expect(await restartUserObs()).toEqual({ ok: true, relaunched: true });
  const started = () => readFileSync(join(dirname(program), 'started'), 'utf8');
  await eventually(() => expect(started()).toBe(`${dirname(program)} --minimize-to-tray\n`));
  expect(await createStreamerObsProcess([], false).restartUserObs()).toEqual({
    ok: false,
    error: 'Restart is Windows-only',
  });
});

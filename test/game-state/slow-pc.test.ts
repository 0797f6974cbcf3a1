/*
 * Sets up CS2 on a simulated PC where two things hang: the registry program and the disk that
 * holds a second Steam folder. The setup runs in a utility process with a prepared environment,
 * while the test watches the event loop of its own process. CS2 must still get its config file,
 * and the waiting must not block the caller.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { createSteamSetup } from '../../desktop/main/game-state/steam/run-setup.ts';
import { startUtilityProcess } from '../../desktop/platform/shell/chromium/utility-process.ts';
import { laySteam } from '../../dev/games/steam-folder.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));

test("the app sets up a game even if the registry hangs and a disk doesn't answer", async () => {
  const folder = temporaryFolder();
  const { cs2 } = laySteam(join(folder, 'x86/Steam'), join(folder, 'Library'));
  const silent = join(folder, 'Silent');
  laySteam(join(silent, 'Steam'), silent);
  const asked = join(folder, 'asked');
  // Stands in for Windows' reg.exe. On Linux, the whole Windows path is the script's file name.
  writeFileSync(join(folder, 'C:\\Windows\\System32\\reg.exe'), `#!/bin/sh\necho >>${asked}\nexec sleep 60\n`, {
    mode: 0o755,
  });
  // LD_PRELOAD loads this library into the setup process before other libraries, so its functions
  // can take the place of the usual file functions.
  const library = join(folder, 'silent-disk.so');
  execFileSync('gcc', ['-shared', '-fPIC', here('silent-disk.c'), '-o', library]);
  const setUp = createSteamSetup(
    startUtilityProcess,
    {
      PATH: `${folder}:${process.env.PATH}`,
      'ProgramFiles(x86)': join(folder, 'x86'),
      ProgramFiles: silent,
      LD_PRELOAD: library,
      SILENT_DISK: silent,
    },
    here('../../dist/steam-setup.js'),
  );

  const delay = monitorEventLoopDelay({ resolution: 5 });
  delay.enable();
  const installs = await setUp({ platform: 'win32', port: 30_599, token: 'a-token' }, new AbortController().signal);
  delay.disable();
  const written = [join(cs2, 'game/csgo/cfg/gamestate_integration_vesk.cfg')];
  expect(installs.cs2).toMatchObject({ ok: true, reason: null, written });
  // The script adds one line break per start, so two of them mean that the registry was asked
  // exactly twice.
  expect(readFileSync(asked, 'utf8')).toBe('\n\n');
  // The delay is measured in nanoseconds, and dividing by 1e6 gives milliseconds.
  expect(delay.percentile(99) / 1e6).toBeLessThan(100);
});

import { chmodSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { lay, temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { obsExePath } from '../install/install.ts';
import { startObsProgram } from './obs-program.ts';

test('an OBS that writes a crash report is ended, and a report of another day is ignored', async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
  const baseDir = temporaryFolder();
  const reports = `${baseDir}/config/obs-studio/crashes`;
  lay(`${reports}/Crash 2026-12-30 20-00-00.txt`);
  // This stand-in for OBS writes a crash report once the file `now` exists.
  lay(
    obsExePath(baseDir),
    `#!/bin/sh\nuntil [ -e ${baseDir}/now ]; do sleep 0.1; done\ntouch "${reports}/Crash.txt"\nexec sleep 30\n`,
  );
  chmodSync(obsExePath(baseDir), 0o755);
  const ownProgram = { path: process.execPath, scriptEnv: {}, variablePrefix: 'NONE_' };
  const { ended, end } = await startObsProgram({
    baseDir,
    port: 1,
    ownProgram,
    log: '[studio]',
    watchdogScript: '--version',
  });
  await sleep(1200);
  expect(ended.aborted).toBe(false);
  lay(`${baseDir}/now`);
  await vi.waitFor(() => expect(ended.aborted).toBe(true), 10_000);
  await end();
});

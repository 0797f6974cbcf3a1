import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../test/support/temporary-folder.ts';

const root = fileURLToPath(new URL('..', import.meta.url));

/** The scripts alone, in a folder that nobody has set up. */
function copyScripts(): string {
  const copy = temporaryFolder();
  cpSync(join(root, 'scripts'), join(copy, 'scripts'), { recursive: true });
  cpSync(join(root, 'package-lock.json'), join(copy, 'package-lock.json'));
  return copy;
}

/** The npm that it finds only says that it was called. */
function runScript(script: string, copy = copyScripts()) {
  writeFileSync(join(copy, 'npm'), '#!/bin/sh\necho "npm $1"\nexit 7\n', { mode: 0o700 });
  const env = { ...process.env, PATH: `${copy}${delimiter}${process.env.PATH}` };
  return spawnSync(process.execPath, [`scripts/${script}.mjs`], { cwd: copy, env, encoding: 'utf8' });
}

test.each(['start', 'bench', 'build', 'smoke-windows'])(
  '%s installs its packages first, on a machine that has none',
  (script) => expect(runScript(script)).toMatchObject({ status: 7, stdout: 'npm ci\n' }),
);

test.each([
  ['vendor/ffmpeg.exe', 'vendor/obs/bin/64bit/obs64.exe'],
  ['vendor/obs/bin/64bit/obs64.exe', 'vendor/ffmpeg.exe'],
])('no installer is built without %s, which it has to bring', (missing, present) => {
  const copy = copyScripts();
  mkdirSync(join(copy, dirname(present)), { recursive: true });
  writeFileSync(join(copy, present), '');
  expect(runScript('installer', copy)).toMatchObject({
    status: 1,
    stderr: expect.stringContaining(`${missing} is missing`),
  });
});

import { spawnSync } from 'node:child_process';
import { cpSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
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

test.each(['start', 'bench', 'build', 'smoke-windows'])(
  '%s installs its packages first, on a machine that has none',
  (script) => {
    const copy = copyScripts();
    writeFileSync(join(copy, 'npm'), '#!/bin/sh\necho "npm $1"\nexit 7\n', { mode: 0o700 });
    const env = { ...process.env, PATH: `${copy}${delimiter}${process.env.PATH}` };
    const { status, stdout } = spawnSync(process.execPath, [`scripts/${script}.mjs`], {
      cwd: copy,
      env,
      encoding: 'utf8',
    });
    expect([status, stdout]).toEqual([7, 'npm ci\n']);
  },
);

test('no installer is built without the ffmpeg that it has to bring', () => {
  const options = { cwd: copyScripts(), encoding: 'utf8' } as const;
  const { status, stderr } = spawnSync(process.execPath, ['scripts/installer.mjs'], options);
  expect([status, stderr]).toEqual([1, expect.stringContaining('vendor/ffmpeg.exe is missing')]);
});

import { spawnSync } from 'node:child_process';
import { cpSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../test/support/temporary-folder.ts';

const root = fileURLToPath(new URL('..', import.meta.url));

test.each(['start', 'bench', 'build'])('%s installs its packages first, on a machine that has none', (script) => {
  const copy = temporaryFolder();
  cpSync(join(root, 'scripts'), join(copy, 'scripts'), { recursive: true });
  cpSync(join(root, 'package-lock.json'), join(copy, 'package-lock.json'));
  writeFileSync(join(copy, 'npm'), '#!/bin/sh\necho "npm $1"\nexit 7\n', { mode: 0o700 });
  const env = { ...process.env, PATH: `${copy}${delimiter}${process.env.PATH}` };
  const { status, stdout } = spawnSync(process.execPath, [`scripts/${script}.mjs`], {
    cwd: copy,
    env,
    encoding: 'utf8',
  });
  expect([status, stdout]).toEqual([7, 'npm ci\n']);
});

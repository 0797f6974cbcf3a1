import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../test/support/temporary-folder.ts';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Copies the scripts into a new folder, in which no npm package is installed. */
function copyScripts(): string {
  const copy = temporaryFolder();
  cpSync(join(root, 'scripts'), join(copy, 'scripts'), { recursive: true });
  for (const file of ['package.json', 'package-lock.json']) cpSync(join(root, file), join(copy, file));
  return copy;
}

/** Runs a script with a fake npm, which only prints its first argument and fails with exit code 7. */
function runScript(script: string, copy = copyScripts(), variables = {}) {
  writeFileSync(join(copy, 'npm'), '#!/bin/sh\necho "npm $1"\nexit 7\n', { mode: 0o700 });
  const env = { ...process.env, PATH: `${copy}${delimiter}${process.env.PATH}`, ...variables };
  return spawnSync(process.execPath, [`scripts/${script}.mjs`], { cwd: copy, env, encoding: 'utf8' });
}

test.each(['start', 'bench', 'build', 'smoke-windows'])(
  'on a machine without npm packages, the script %s installs them first',
  (script) => expect(runScript(script)).toMatchObject({ status: 7, stdout: 'npm ci\n' }),
);

test.each([
  ['18.20.4', 1, 'Node.js 20.12 or newer is needed, but this is Node.js 18.20.4.\n'],
  ['20.9.0', 1, 'Node.js 20.12 or newer is needed, but this is Node.js 20.9.0.\n'],
  ['20.12.0', 7, ''],
])('on Node.js %s a script ends with code %i and says "%s"', (version, status, stderr) => {
  const pretend = `--import=data:text/javascript,Object.defineProperty(process,'version',{value:'v${version}'})`;
  expect(runScript('start', copyScripts(), { NODE_OPTIONS: pretend })).toMatchObject({ status, stderr });
});

const BROUGHT = [
  'vendor/ffmpeg.exe',
  'vendor/obs/bin/64bit/obs64.exe',
  'vendor/obs/bin/64bit/msvcp140.dll',
  'vendor/obs/obs-plugins/64bit/msvcp140.dll',
];

test.each(BROUGHT)('no installer is built while %s is missing', (missing) => {
  const copy = copyScripts();
  for (const present of BROUGHT.filter((path) => path !== missing)) {
    mkdirSync(join(copy, dirname(present)), { recursive: true });
    writeFileSync(join(copy, present), '');
  }
  expect(runScript('installer', copy)).toMatchObject({
    status: 1,
    stderr: expect.stringContaining(`${missing} is missing`),
  });
});

import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../test/support/temporary-folder.ts';

const root = fileURLToPath(new URL('..', import.meta.url));

/** The new folder has no npm packages. */
function copyScripts(): string {
  const copy = temporaryFolder();
  cpSync(join(root, 'scripts'), join(copy, 'scripts'), { recursive: true });
  for (const file of ['package.json', 'package-lock.json']) cpSync(join(root, file), join(copy, file));
  return copy;
}

/** The fake npm only prints its first argument and fails with exit code 7. */
function runScript(script: string, copy = copyScripts(), variables = {}) {
  writeFileSync(join(copy, 'npm'), '#!/bin/sh\necho "npm $1"\nexit 7\n', { mode: 0o700 });
  const env = { ...process.env, PATH: `${copy}${delimiter}${process.env.PATH}`, ...variables };
  return spawnSync(process.execPath, [`scripts/${script}.mjs`], { cwd: copy, env, encoding: 'utf8' });
}

test.each(['start', 'bench', 'build', 'smoke-windows', 'setup'])(
  'on a machine without npm packages, the script %s installs them first',
  (script) => expect(runScript(script)).toMatchObject({ status: 7, stdout: 'npm ci\n' }),
);

test.each([
  ['with all packages is left alone', /^$/, ''],
  ['is completed if an old Node.js has left out the linter for this machine', /^@oxlint.binding-/, 'npm ci\n'],
])('an installation %s', (_which, leftOut, stdout) => {
  const copy = copyScripts();
  const { packages } = JSON.parse(readFileSync(join(root, 'node_modules/.package-lock.json'), 'utf8'));
  const present = Object.entries(packages).filter(([path]) => !leftOut.test(path.replace('node_modules/', '')));
  mkdirSync(join(copy, 'node_modules'));
  const list = JSON.stringify({ packages: Object.fromEntries(present) });
  writeFileSync(join(copy, 'node_modules/.package-lock.json'), list);
  expect(runScript('build', copy)).toMatchObject({ stdout });
});

test.each([
  ['20.9.0', 1],
  ['20.18.3', 1],
  ['20.19.0', 7],
  ['21.7.3', 1],
  ['22.11.0', 1],
  ['22.12.0', 7],
  ['24.0.0', 7],
])('on Node.js %s a script ends with code %i, and says why if that is 1', (version, status) => {
  const needed = 'Node.js 22.12.0 or newer, or a Node.js 20 from 20.19.0 on, is needed';
  const stderr = status === 1 ? `${needed}, but this is Node.js ${version}.\n` : '';
  const pretend = `--import=data:text/javascript,Object.defineProperty(process,'version',{value:'v${version}'})`;
  expect(runScript('start', copyScripts(), { NODE_OPTIONS: pretend })).toMatchObject({ status, stderr });
});

const BROUGHT = [
  'vendor/ffmpeg.exe',
  'vendor/obs/bin/64bit/obs64.exe',
  'vendor/obs/bin/64bit/msvcp140.dll',
  'vendor/obs/obs-plugins/64bit/msvcp140.dll',
];

test.each([...BROUGHT, 'wine'])('no installer is built while %s is missing', (missing) => {
  const copy = copyScripts();
  for (const present of BROUGHT.filter((path) => path !== missing)) {
    mkdirSync(join(copy, dirname(present)), { recursive: true });
    writeFileSync(join(copy, present), '');
  }
  expect(runScript('installer', copy, { PATH: copy })).toMatchObject({
    status: 1,
    stderr: expect.stringContaining(`${missing} is missing`),
  });
});

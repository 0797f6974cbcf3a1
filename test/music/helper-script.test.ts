/**
 * Without Windows, the tests can only check the script's syntax and how it changes volumes. `try-on-windows.mjs` tests
 * the rest on a Windows PC.
 */
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { powershellErrors } from '../support/powershell.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const run = promisify(execFile);
const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));
const script = readFileSync(here('../../desktop/main/local-media/helper/media-local-helper.ps1'), 'utf8');

test('the script has no syntax errors', async () => {
  // The test's PowerShell grammar doesn't know the names of Windows Runtime types.
  expect(await powershellErrors(script.replace(/, [\w.]+, ContentType = WindowsRuntime\]/g, ']'))).toEqual([]);
});

test("the script reads and changes the volume of programs through Windows' Core Audio functions", async () => {
  const folder = temporaryFolder();
  const source = /^\$mixerSource = @'\n(.+?)^'@/ms.exec(script)?.[1] ?? expect.fail('the script has no mixer');
  writeFileSync(join(folder, 'mixer.cs'), source);
  const inFolder = { cwd: folder, env: { ...process.env, LD_LIBRARY_PATH: folder }, timeout: 30_000 };
  // gcc doesn't know some keywords in the header files of Windows.
  const words = ['_WIN64', '_WIN32', 'WIN32', '__int64=long long', '__cdecl=', '__stdcall=', '__declspec(x)='];
  const headers = ['-I/usr/share/mingw-w64/include', ...words.map((word) => `-D${word}`)];
  const library = ['-shared', '-fPIC', '-fvisibility=hidden', '-fshort-wchar', '-Wl,--defsym=CoCreateInstance=create'];
  await Promise.all([
    run('gcc', ['-w', ...headers, ...library, here('mixer/core-audio.c'), '-o', 'libole32.dll.so'], inFolder),
    run('mcs', ['-langversion:5', '-warnaserror', here('mixer/use-mixer.cs'), 'mixer.cs', '-out:use.exe'], inFolder),
  ]);
  const { stdout } = await run('mono', ['use.exe'], inFolder);
  expect(stdout.trim().split('\n')).toEqual(['77 0 1', '77 1 1', 'True False', '77 0 0.25', '77 1 0.25']);
});

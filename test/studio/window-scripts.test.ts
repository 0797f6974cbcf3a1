import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import {
  buildClosePsScript,
  buildHidePsScript,
  buildMinimizePsScript,
  buildShowPsScript,
} from '../../desktop/main/managed-obs/window/window-scripts.ts';
import { powershellErrors } from '../support/powershell.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const run = promisify(execFile);
const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));
const scripts = [buildHidePsScript(7), buildShowPsScript(7), buildMinimizePsScript(7), buildClosePsScript(7)];

test('the scripts have no syntax errors', async () => {
  for (const script of scripts) expect(await powershellErrors(script)).toEqual([]);
});

test("the scripts hide and show the windows of the hidden OBS, and don't touch the streamer's own OBS", async () => {
  const folder = temporaryFolder();
  const sources = scripts.map((script, index) => {
    const source = /@'\n(.+)\n'@/s.exec(script)?.[1] ?? expect.fail('the script has no class');
    writeFileSync(join(folder, `${index}.cs`), source);
    return `${index}.cs`;
  });
  const inFolder = { cwd: folder, env: { ...process.env, LD_LIBRARY_PATH: folder }, timeout: 30_000 };
  await Promise.all([
    run('gcc', ['-shared', '-fPIC', here('windows/user32.c'), '-o', 'libuser32.dll.so'], inFolder),
    run(
      'mcs',
      ['-langversion:5', '-warnaserror', here('windows/use-windows.cs'), ...sources, '-out:use.exe'],
      inFolder,
    ),
  ]);
  const { stdout } = await run('mono', ['use.exe'], inFolder);
  expect(stdout.trim().split('\n')).toEqual([
    'close none 0',
    'close 1',
    'Update: hidden close 300x200 at 0,0',
    'OBS 31.0 - Profile: visible taskbar maximize close 890x690 at 10,10',
    'hide 2',
    'OBS 31.0 - Profile: hidden tool maximize close 890x690 at -32000,-32000',
    'Filters: hidden tool close 3000x2000 at -32000,-32000',
    "OBS 31.0 - The streamer's own: visible taskbar maximize close foreground 1895x995 at 5,5",
    'hide 0',
    'show 1',
    'OBS 31.0 - Profile: visible taskbar foreground 1280x800 at 320,140',
    'Filters: hidden tool close 3000x2000 at -32000,-32000',
    'minimize 1',
    'OBS 31.0 - Profile: hidden minimized taskbar foreground 1280x800 at 320,140',
    'hide 0',
    'OBS 31.0 - Profile: hidden minimized taskbar foreground 1280x800 at 320,140',
    'show 1',
    'OBS 31.0 - Profile: visible taskbar foreground 1024x768 at 0,0',
    'show untitled 1',
    'Loading: visible minimized taskbar foreground 1024x768 at 0,0',
    'show none 0',
    'minimize none 0',
    "OBS 31.0 - The streamer's own: visible taskbar maximize close 1895x995 at 5,5",
  ]);
});

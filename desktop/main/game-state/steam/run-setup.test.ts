import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import type { UtilityProcess } from '#platform/shell/shell.ts';
import { nothingInstalled } from './cfg-installer.ts';
import { createSteamSetup } from './run-setup.ts';

/** Ending a process hangs for ever, as `taskkill` on Windows can. */
vi.mock('#platform/os/process-tree.ts', () => ({ killProcessTree: () => new Promise(() => {}) }));

test('the result counts as soon as the process has answered, even if the process cannot be ended', async () => {
  const installs = { cs2: nothingInstalled('cs2'), dota2: nothingInstalled('dota2') };
  const child: UtilityProcess = {
    pid: () => 7,
    stdout: new PassThrough(),
    stderr: new PassThrough(),
    port: { post: () => {}, onMessage: (listener) => listener(installs) },
    handOverPort: () => {},
    onStart: () => {},
    onExit: () => {},
    kill: () => {},
  };
  const setUp = createSteamSetup(() => child, {});
  const order = { platform: 'win32', port: 30_599, token: 'a-token' };
  expect(await setUp(order, new AbortController().signal)).toBe(installs);
});

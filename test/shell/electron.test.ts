/*
 * Starts the checks of `contract.ts` in a process of their own and judges them by its output and
 * exit code.
 */
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

test('windows and processes behave in the stand-in for Electron as they do in Chromium', () => {
  const script = fileURLToPath(new URL('run-in-electron.mjs', import.meta.url));
  const { status, stdout } = spawnSync('node', [script, '--stand-in'], { encoding: 'utf8' });
  // Compared before the exit code, so that a failure shows the names of the checks.
  expect(stdout).not.toContain('FAILED');
  expect(status).toBe(0);
});

/*
 * Runs the checks of `contract` on a shell that uses Chromium, each as a test of its own, and adds
 * one about dialogs. Shell, web site and compiled scripts are made once and shared by all tests.
 * The windows are destroyed before each test, so that a check can count on having only its own.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ChromiumWindow } from '#platform/shell/chromium/window.ts';
import type { ShellWindow } from '#platform/shell/index.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { bundle } from './bundle.ts';
import { answerSampleBridge, contract, type Rig } from './contract.ts';
import { createTestShell, type TestShell } from './start-shell.ts';
import { startWebSite } from './web-site.ts';

let shell: TestShell;
let rig: Rig;

beforeAll(async () => {
  shell = createTestShell();
  const folder = temporaryFolder();
  // All four run at the same time. `whenReady` comes last because its result isn't needed, only
  // its end.
  const [site, bridgeScript, echoProcess] = await Promise.all([
    startWebSite(),
    bundle(new URL('sample-bridge.ts', import.meta.url), folder),
    bundle(new URL('echo-process.ts', import.meta.url), folder),
    shell.app.whenReady(),
  ]);
  answerSampleBridge(shell.windows);
  rig = {
    shell,
    site,
    bridgeScript,
    echoProcess,
    evaluate: (window, expression) => own(window).evaluate(expression),
    screenshot: (window) => own(window).screenshot(),
    crashPage: (window) => own(window).crashPage(),
  };
});

/**
 * The cast holds because the windows come from this file's own shell, which creates them with
 * Chromium.
 */
const own = (window: ShellWindow) => window as ChromiumWindow;

beforeEach(() => {
  for (const window of shell.windows.all()) window.destroy();
});

afterAll(async () => {
  rig.site.close();
  await shell.end();
});

test('the browser accepts a dialog that a page opens without asking the streamer', async () => {
  const window = shell.windows.create({ title: 'Test', width: 400, height: 300 });
  expect(await window.evaluate('confirm("Sure?")')).toBe(true);
});

test.each(Object.entries(contract))('%s', (_name, check) => check(rig));

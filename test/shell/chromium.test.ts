import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { createChromiumShell, type ChromiumShell } from '#platform/shell/chromium/shell.ts';
import type { ChromiumWindow } from '#platform/shell/chromium/window.ts';
import type { ShellWindow } from '#platform/shell/index.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { bundle } from './bundle.ts';
import { answerSampleBridge, contract, type Rig } from './contract.ts';
import { startWebSite } from './web-site.ts';

let shell: ChromiumShell;
let rig: Rig;

beforeAll(async () => {
  const folder = temporaryFolder();
  const [site, bridgeScript, echoProcess] = await Promise.all([
    startWebSite(),
    bundle(new URL('sample-bridge.ts', import.meta.url), folder),
    bundle(new URL('echo-process.ts', import.meta.url), folder),
  ]);
  shell = createChromiumShell({ userDataDir: folder, version: '0.0.1', endProcess: () => {} });
  shell.app.appendSwitch('disable-background-timer-throttling');
  shell.app.appendSwitch('disable-renderer-backgrounding');
  shell.app.disableHardwareAcceleration();
  await shell.app.whenReady();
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

/** The shell makes no other windows. */
const own = (window: ShellWindow) => window as ChromiumWindow;

beforeEach(() => {
  for (const window of shell.windows.all()) window.destroy();
});

afterAll(() => {
  rig.site.close();
  shell.app.exit();
});

test.each(Object.entries(contract))('%s', (_name, check) => check(rig));

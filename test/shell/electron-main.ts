/** Runs the checks of `contract.ts` inside Electron. The script `run-in-electron.mjs` builds and starts this file. */
import { join } from 'node:path';
import { nativeWindow } from '#platform/shell/electron/window.ts';
import { createShell, type ShellWindow } from '#platform/shell/index.ts';
import { answerSampleBridge, contract, type Rig } from './contract.ts';
import { startWebSite } from './web-site.ts';

/**
 * The compiled scripts are in this folder, and Electron keeps its user data there too.
 */
const folder = import.meta.dirname;
const shell = await createShell({ userDataDir: folder, version: '' });
// Both switches and the call after them have to come before Electron is ready. The switches keep
// timers of hidden pages at full pace, which one of the checks measures.
shell.app.appendSwitch('disable-background-timer-throttling');
shell.app.appendSwitch('disable-renderer-backgrounding');
shell.app.disableHardwareAcceleration();
// Not awaited: Electron becomes ready only after its main module has finished.
void shell.app.whenReady().then(runChecks);

const pageOf = (window: ShellWindow) => {
  const native = nativeWindow(window);
  if (!native) throw new Error('not a window of Electron');
  return native.webContents;
};

async function runChecks(): Promise<void> {
  answerSampleBridge(shell.windows);
  const rig: Rig = {
    shell,
    site: await startWebSite(),
    bridgeScript: join(folder, 'sample-bridge.cjs'),
    echoProcess: join(folder, 'echo-process.cjs'),
    // `true` makes the code count as an action of the user, so that Chromium doesn't block the
    // windows that it opens.
    evaluate: (window, expression) => pageOf(window).executeJavaScript(expression, true),
    screenshot: async (window) => (await pageOf(window).capturePage(undefined, { stayHidden: true })).toPNG(),
    crashPage: async (window) => pageOf(window).forcefullyCrashRenderer(),
  };
  // Becomes the exit code, so 0 means that all checks have passed. A failed check is printed and
  // counted, and the next one still runs.
  let failures = 0;
  for (const [name, check] of Object.entries(contract)) {
    for (const window of shell.windows.all()) window.destroy();
    try {
      await check(rig);
      console.log(`ok      ${name}`);
    } catch (error) {
      failures += 1;
      console.log(`FAILED  ${name}`, error);
    }
  }
  process.exit(failures);
}

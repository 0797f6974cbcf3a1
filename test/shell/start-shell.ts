/** Lets a test open windows as the app does, without a screen and with their data in a new folder. */
import { createChromiumShell, type ChromiumOptions, type ChromiumShell } from '#platform/shell/chromium/shell.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

export interface TestShell extends ChromiumShell {
  /** Resolves when the app has quit for any reason. */
  readonly hasEnded: Promise<void>;
  readonly end: () => Promise<void>;
}

/** The browser starts only when the test calls `whenReady`. */
export function createTestShell(options: Partial<ChromiumOptions> = {}): TestShell {
  let onEnd = () => {};
  const hasEnded = new Promise<void>((resolve) => {
    onEnd = resolve;
  });
  const userDataDir = options.userDataDir ?? temporaryFolder();
  const shell = createChromiumShell({ version: '0.0.1', ...options, userDataDir, endProcess: onEnd });
  shell.app.appendSwitch('disable-background-timer-throttling');
  shell.app.appendSwitch('disable-renderer-backgrounding');
  shell.app.disableHardwareAcceleration();
  return {
    ...shell,
    hasEnded,
    end() {
      shell.app.exit();
      return hasEnded;
    },
  };
}

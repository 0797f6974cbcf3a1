/** The app's shell for a test: it needs no display, has its own folder, and doesn't end the test's process. */
import { createChromiumShell, type ChromiumOptions, type ChromiumShell } from '#platform/shell/chromium/shell.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

export interface TestShell extends ChromiumShell {
  /** Resolves when the app has quit, for whatever reason. */
  readonly hasEnded: Promise<void>;
  /** Ends the app and waits for it. */
  readonly end: () => Promise<void>;
}

/** Creates a shell that starts only with `whenReady`. */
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

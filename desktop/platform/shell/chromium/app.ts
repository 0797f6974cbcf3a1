/** Starts, quits and relaunches the app on a PC without Electron. */
import { spawn } from 'node:child_process';
import { createEvents } from '../events.ts';
import type { ShellApp, ShellWindow } from '../shell.ts';
import { takeInstanceLock } from './instance-lock.ts';

export interface AppSetup extends Pick<ShellApp, 'version' | 'isPackaged' | 'userDataDir'> {
  readonly start: (switches: readonly string[]) => Promise<void>;
  readonly stop: () => Promise<void>;
  readonly endProcess: () => void;
  readonly windows: () => readonly ShellWindow[];
}

export function createApp({ version, isPackaged, userDataDir, start, stop, endProcess, windows }: AppSetup): ShellApp {
  const { on, emit } = createEvents<{ 'second-instance': []; 'before-quit': [hold: () => void] }>();
  const switches: string[] = [];
  let ready: Promise<void> | undefined;
  let releaseLock: (() => void) | undefined;

  let ending: Promise<void> | undefined;
  const end = (beforeEnd = () => {}) =>
    (ending ??= stop().then(() => {
      releaseLock?.();
      beforeEnd();
      endProcess();
    }));

  return {
    version,
    isPackaged,
    isStoreBuild: false,
    userDataDir,
    appendSwitch: (name) => void switches.push(`--${name}`),
    disableHardwareAcceleration: () => void switches.push('--disable-gpu'),
    setUserModelId: () => undefined,
    async takeInstanceLock() {
      releaseLock = await takeInstanceLock(userDataDir, () => emit('second-instance'));
      return releaseLock !== undefined;
    },
    whenReady: () => (ready ??= start(switches)),
    onSecondInstance: (listener) => on('second-instance', listener),
    onActivate: () => () => undefined,
    onSessionEnd: () => () => undefined,
    onBeforeQuit: (listener) => on('before-quit', listener),
    quit() {
      let isHeld = false;
      emit('before-quit', () => {
        isHeld = true;
      });
      if (isHeld) return;
      for (const window of windows()) window.close();
      // A window that has refused to close keeps the app running.
      if (windows().length === 0) void end();
    },
    exit: () => void end(),
    relaunch(args) {
      const command = [...process.execArgv, ...process.argv.slice(1, 2), ...args];
      void end(() => spawn(process.execPath, command, { detached: true, stdio: 'inherit' }).unref());
    },
  };
}

import { createEvents } from '../events.ts';
import type { ShellApp } from '../shell.ts';
import type { Electron } from './electron.ts';

const RELAUNCHED = 1;

export function createApp({ app }: Pick<Electron, 'app'>): ShellApp {
  const { on, emit } = createEvents<{
    'second-instance': [];
    activate: [];
    'session-end': [];
    'before-quit': [hold: () => void];
  }>();
  app.on('second-instance', () => emit('second-instance'));
  app.on('activate', () => emit('activate'));
  /** The work with which the app ends together with the Windows session. */
  const lastWork: unknown[] = [];
  // When the PC shuts down or the user signs out, Electron tells only the windows. That is enough, because the main
  // window always exists, even if it is hidden.
  app.on('browser-window-created', (_event, window) =>
    window.on('session-end', () => {
      emit('session-end');
      // If the app hasn't begun to quit by now, Electron ends the process at once.
      app.quit();
    }),
  );
  app.on('before-quit', (event) => emit('before-quit', () => event.preventDefault()));
  app.on('will-quit', (event) => {
    if (lastWork.length === 0) return;
    event.preventDefault();
    void Promise.allSettled(lastWork).then(() => app.exit());
  });
  // Without this listener, Electron would quit when the last window closes.
  app.on('window-all-closed', () => undefined);

  return {
    version: app.getVersion(),
    isPackaged: app.isPackaged,
    isStoreBuild: process.windowsStore === true,
    userDataDir: app.getPath('userData'),
    appendSwitch: (name) => app.commandLine.appendSwitch(name),
    disableHardwareAcceleration: () => app.disableHardwareAcceleration(),
    setUserModelId: (id) => app.setAppUserModelId(id),
    takeInstanceLock: async () => app.requestSingleInstanceLock(),
    whenReady: () => app.whenReady(),
    onSecondInstance: (listener) => on('second-instance', listener),
    onActivate: (listener) => on('activate', listener),
    onSessionEnd: (listener) => on('session-end', () => void lastWork.push(listener())),
    onBeforeQuit: (listener) => on('before-quit', listener),
    quit: () => app.quit(),
    exit: () => app.exit(),
    relaunch(args) {
      // In a development build, the running program is Electron itself, which needs the path of the app as an argument.
      app.relaunch({ args: [...(app.isPackaged ? [] : [app.getAppPath()]), ...args] });
      // After an exit with code 0, the installer of a waiting update would start, and close the app that starts again.
      app.exit(RELAUNCHED);
    },
  };
}

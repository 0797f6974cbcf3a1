/** Starts and quits the app in the order in which Electron 45 does it. */
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { BrowserWindow } from './browser-window.ts';

/** Returns whether a listener has called `preventDefault`. */
export function isPrevented(emitter: EventEmitter, event: string, details: object = {}): boolean {
  let prevented = false;
  const preventDefault = () => void (prevented = true);
  emitter.emit(event, { ...details, preventDefault });
  return prevented;
}

/** A page may still do something before it closes, so windows close a little after the app has begun to quit. */
const CLOSE_MS = 50;

const [, , main = ''] = process.argv;

function folderOfApp(folder = dirname(main)): string {
  return existsSync(join(folder, 'package.json')) ? folder : folderOfApp(dirname(folder));
}

class App extends EventEmitter {
  readonly isPackaged = main.includes('.asar');
  readonly windows = new Set<BrowserWindow>();
  readonly switches: string[] = [];
  readonly commandLine = { appendSwitch: (name: string) => void this.switches.push(`--${name}`) };
  isReady = false;
  #isQuitting = false;

  needReady(what: string): void {
    if (!this.isReady) throw new Error(`${what} can only be used after the app is ready`);
  }

  whenReady(): Promise<void> {
    return this.isReady ? Promise.resolve() : new Promise((resolve) => this.once('ready', () => resolve()));
  }

  disableHardwareAcceleration(): void {
    if (this.isReady) throw new Error('app.disableHardwareAcceleration() can only be called before app is ready');
    this.switches.push('--disable-gpu');
  }

  quit(): void {
    if (this.#isQuitting || isPrevented(this, 'before-quit')) return;
    this.#isQuitting = true;
    if ([...this.windows].some((window) => isPrevented(window, 'close'))) {
      this.#isQuitting = false;
      return;
    }
    setTimeout(() => {
      for (const window of this.windows) window.destroy();
      if (isPrevented(this, 'will-quit')) this.#isQuitting = false;
      else this.#end(0);
    }, CLOSE_MS);
  }

  exit(code = 0): void {
    this.#isQuitting = true;
    for (const window of this.windows) window.destroy();
    this.#end(code);
  }

  #end(code: number): void {
    this.emit('quit', {}, code);
    process.exit(code);
  }

  /** What happens on Windows when the PC shuts down: only an app that has begun to quit by itself is spared. */
  endSession(): void {
    for (const window of this.windows) window.emit('session-end', { reasons: ['shutdown'] });
    if (!this.#isQuitting) process.kill(process.pid, 'SIGKILL');
  }

  relaunch(): void {
    throw new Error('this stand-in starts no second app');
  }

  getAppPath = () => folderOfApp();
  getName = () => String(this.#about.name);
  getVersion = () => String(this.#about.version);
  /** Electron doesn't heed the variable APPDATA. */
  getPath = () =>
    process.argv.find((arg) => arg.startsWith('--user-data-dir='))?.replace(/.*?=/, '') ??
    join(homedir(), 'AppData/Roaming', this.getName());
  requestSingleInstanceLock = () => true;
  setAppUserModelId = () => undefined;
  getLoginItemSettings = () => ({ openAtLogin: false });
  setLoginItemSettings = () => undefined;

  get #about(): Record<string, unknown> {
    return JSON.parse(readFileSync(join(folderOfApp(), 'package.json'), 'utf8')) as Record<string, unknown>;
  }
}

export const app = new App();

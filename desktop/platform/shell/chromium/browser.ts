/** Starts and ends the Chromium process. If the app dies, its connection to Chromium closes, and Chromium ends, too. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { Rectangle } from '../shell.ts';
import { connectDevTools, type DevTools } from './devtools.ts';

export interface Browser {
  readonly devtools: DevTools;
  readonly close: () => Promise<void>;
}

export interface BrowserOptions {
  readonly dataDir: string;
  readonly isHeadless: boolean;
  readonly workAreas: readonly Rectangle[];
  readonly switches: readonly string[];
}

const UNWANTED = [
  'SpareRendererForSitePerProcess',
  // Loads two pages for an address bar, which no window has, and makes the start take twice as long.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  // Shows Chromium in the system's list of music players while a page of the app plays sound.
  'HardwareMediaKeyHandling',
];

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-popup-blocking',
  '--disable-sync',
  '--password-store=basic',
  // As in Electron, pages may play sound before the user has clicked in them.
  '--autoplay-policy=no-user-gesture-required',
  '--use-fake-device-for-media-stream',
  // An extra process for the network would slow down Chromium's start. The drawing needs one, because it may crash.
  '--enable-features=NetworkServiceInProcess2',
  `--disable-features=${UNWANTED.join(',')}`,
];

/** Needed for the extension that opens the app's windows. */
const REAL_WINDOWS = ['--enable-unsafe-extension-debugging'];

const CLOSE_LIMIT_MS = 5000;

export async function startBrowser({ dataDir, isHeadless, workAreas, switches }: BrowserOptions): Promise<Browser> {
  const screens = workAreas.map(({ x, y, width, height }) => `{${x},${y} ${width}x${height}}`);
  const flags = [
    ...FLAGS,
    `--user-data-dir=${dataDir}`,
    ...(isHeadless ? ['--disable-extensions', `--screen-info=${screens.join('')}`] : REAL_WINDOWS),
    // With `--test-type`, Chromium shows no warning about `--no-sandbox` in its windows.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...switches,
  ];
  // The smaller version of Chromium starts faster.
  const program = isHeadless ? 'chromium-headless-shell' : 'chromium';
  // `detached` makes sure that Ctrl-C in a terminal reaches only the app, which then closes the browser itself.
  const child = spawn(program, flags, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    detached: true,
    env: { GTK_THEME: 'Adwaita:dark', ...process.env }, // A dark theme keeps new windows from flashing white.
  });
  await once(child, 'spawn');
  const [, , , input, output] = child.stdio;
  const devtools = connectDevTools(input as Writable, output as Readable);

  return {
    devtools,
    async close() {
      if (child.exitCode !== null || child.signalCode !== null) return;
      const hasExited = once(child, 'exit');
      const limit = setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS);
      devtools.tell('Browser.close');
      await hasExited;
      clearTimeout(limit);
    },
  };
}

/** The Chromium process. It ends by itself when this process does, because its pipe then closes. */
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
  // Chromium would load two pages with suggestions for an address bar, which no window has. That doubles the time to
  // start.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  // This feature would make the app's own pages count as a music player of the streamer.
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
  '--autoplay-policy=no-user-gesture-required', // as in Electron
  '--use-fake-device-for-media-stream',
  // Chromium runs the network and the drawing in its main process: processes of their own would slow down the start.
  '--enable-features=NetworkServiceInProcess2',
  '--in-process-gpu',
  `--disable-features=${UNWANTED.join(',')}`,
];

/** Lets `app-windows.ts` load its extension. */
const REAL_WINDOWS = ['--enable-unsafe-extension-debugging'];

const CLOSE_LIMIT_MS = 5000;

export async function startBrowser({ dataDir, isHeadless, workAreas, switches }: BrowserOptions): Promise<Browser> {
  const screens = workAreas.map(({ x, y, width, height }) => `{${x},${y} ${width}x${height}}`);
  const flags = [
    ...FLAGS,
    `--user-data-dir=${dataDir}`,
    ...(isHeadless ? ['--disable-extensions', `--screen-info=${screens.join('')}`] : REAL_WINDOWS),
    // `--test-type` spares the window a warning about `--no-sandbox`.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...switches,
  ];
  // Without real windows a smaller Chromium is enough, which starts with half the work.
  const program = isHeadless ? 'chromium-headless-shell' : 'chromium';
  // Detached, so that Ctrl-C in a terminal reaches only the app, which then closes the browser itself.
  const child = spawn(program, flags, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    detached: true,
    env: { GTK_THEME: 'Adwaita:dark', ...process.env }, // With a light theme, each new window would flash white.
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

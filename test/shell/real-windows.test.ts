import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { endProcess } from '../support/end-process.ts';
import { createTestShell } from './start-shell.ts';
import { startWebSite } from './web-site.ts';

/** Starts an invisible screen. Returns the name by which programs reach it. */
async function startDisplay(): Promise<string> {
  const server = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1280x720x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(() => endProcess(server, 'SIGTERM'));
  const [number] = await once(server.stdout, 'data');
  return `:${String(number).trim()}`;
}

test('a window stays invisible until it is shown, fits on the screen and has no address bar', async () => {
  vi.stubEnv('DISPLAY', await startDisplay());
  onTestFinished(() => void vi.unstubAllEnvs());
  const site = await startWebSite();
  onTestFinished(site.close);
  const { app, desktop, windows, end } = createTestShell({ wantsRealWindows: true });
  onTestFinished(end);
  await app.whenReady();
  expect(desktop.workAreas()).toEqual([{ x: 0, y: 0, width: 1280, height: 720 }]);

  const window = windows.create({ title: 'Main', width: 800, height: 500, position: { x: 3000, y: 50 } });
  const loaded = vi.fn();
  window.on('load', loaded);
  window.load(`${site.origin}/`);
  await eventually(() => expect(loaded).toHaveBeenCalledTimes(1));
  expect(site.asked()).toEqual([]);
  window.show();
  await eventually(() => expect(loaded).toHaveBeenCalledTimes(2));
  const sizes = await window.evaluate('[innerWidth, innerHeight, outerWidth, outerHeight]');
  expect(sizes).toEqual([800, 500, 800, 500]);
});

/** The Chromium that shows the pages of the stand-in's windows. */
import { join } from 'node:path';
import { type Browser, startBrowser } from '../../desktop/platform/shell/chromium/browser.ts';
import { createWindows } from '../../desktop/platform/shell/chromium/windows.ts';
import { app } from './app.ts';

export const WORK_AREA = { x: 0, y: 0, width: 1920, height: 1040 };

let running: (Pick<Browser, 'devtools'> & { readonly userAgent: string }) | undefined;

export function browser(): NonNullable<typeof running> {
  if (!running) throw new Error('the browser runs only after the app is ready');
  return running;
}

export async function openBrowser(): Promise<void> {
  const { devtools } = await startBrowser({
    dataDir: join(app.getPath(), 'chromium'),
    isHeadless: true,
    workAreas: [WORK_AREA],
    switches: app.switches,
  });
  const { userAgent } = await devtools.send('Browser.getVersion');
  running = { devtools, userAgent };
  // Only for its side effect: it closes the windows that Chromium itself opens for pages.
  await createWindows({ ...running, appWindows: undefined, workArea: WORK_AREA, answer: async () => undefined });
}

/** Chromium opens windows without tabs and address bar only for extensions, so the app loads a small one of its own. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { waitFor } from '../../os/wait-for.ts';
import type { Rectangle } from '../shell.ts';
import type { DevTools, DevToolsSession } from './devtools.ts';
import { evaluate } from './evaluate.ts';

export interface NewFrame {
  readonly title: string;
  readonly bounds: Rectangle;
  /** Shown until the page has painted. Written like "#141110". */
  readonly backgroundColor: string;
}

export interface AppWindows {
  /** The page of the new window is blank. */
  readonly open: (frame: NewFrame) => Promise<{ readonly targetId: string }>;
  readonly workAreas: readonly Rectangle[];
}

const WORKER = 'app-windows.js';
/** On a busy machine, the extension starts before Chromium has provided its functions, even `setTimeout`. */
const HAS_FUNCTIONS = "typeof chrome !== 'undefined'";
const PATIENCE = { everyMs: 10, withinMs: 30_000 };
const MANIFEST = {
  manifest_version: 3,
  name: 'Windows without an address bar',
  version: '1',
  permissions: ['debugger', 'system.display'],
  background: { service_worker: WORKER },
};

export async function createAppWindows(devtools: DevTools, folder: string): Promise<AppWindows> {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(MANIFEST));
  writeFileSync(join(folder, WORKER), '');
  const worker = startWorker(devtools);
  // Chromium can't load an extension before it has loaded the user's profile, which this command makes it do.
  await devtools.send('Storage.getCookies', {});
  await devtools.send('Extensions.loadUnpacked', { path: folder });
  const extension = await worker;

  const workAreas = await evaluate(
    extension,
    `chrome.system.display.getInfo().then((displays) =>
      displays.map(({ workArea: { left: x, top: y, width, height } }) => ({ x, y, width, height })))`,
  );
  return {
    workAreas: workAreas as Rectangle[],
    async open({ title, backgroundColor, bounds: { x: left, y: top, ...size } }) {
      const page = `<title>${title}</title><body bgcolor="${backgroundColor}">`;
      const url = `data:text/html,${encodeURIComponent(page)}`;
      const window = { url, type: 'popup', ...size };
      // Chromium refuses a position at which less than half of the window would be visible.
      const targetId = await evaluate(
        extension,
        `(async () => {
          const { tabs: [{ id }] } = await chrome.windows
            .create(${JSON.stringify({ ...window, left, top })})
            .catch(() => chrome.windows.create(${JSON.stringify(window)}));
          return (await chrome.debugger.getTargets()).find(({ tabId }) => tabId === id).id;
        })()`,
      );
      return { targetId: String(targetId) };
    },
  };
}

/** Resolves with the background script of the app's extension, once the script can run commands. */
function startWorker(devtools: DevTools): Promise<DevToolsSession> {
  devtools.tell('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'service_worker' }] });
  return new Promise((resolve, reject) => {
    devtools.on('Target.targetCreated', ({ targetInfo: { targetId, url } }) => {
      if (!url.endsWith(`/${WORKER}`)) return;
      devtools.send('Target.attachToTarget', { targetId, flatten: true }).then(({ sessionId }) => {
        const worker = devtools.session(sessionId);
        worker.on('Runtime.executionContextCreated', () => {
          const isReady = async () => (await evaluate(worker, HAS_FUNCTIONS)) === true;
          waitFor(isReady, PATIENCE).then(() => resolve(worker), reject);
        });
        worker.tell('Runtime.enable');
      }, reject);
    });
  });
}

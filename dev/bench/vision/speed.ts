/** Measures in Chromium how fast the app finds a small picture, such as a game's banner, in a larger one. */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { createChromiumShell } from '../../../desktop/platform/shell/chromium/shell.ts';
import type { Compared } from './speed-page.ts';

/** For each comparison in speed-page.ts. With a limit of 2, the app may take twice as long as the other search. */
const LIMITS = [0.4, 2, 3, 1 / 8, 1 / 8];

export async function measureSpeed(): Promise<boolean> {
  const { outputFiles } = await build({
    entryPoints: ['dev/bench/vision/speed-page.ts'],
    bundle: true,
    format: 'iife',
    write: false,
  });
  const files: Readonly<Record<string, () => string | Uint8Array>> = {
    '/': () => '<!doctype html><script src="/opencv.js"></script><script src="/page.js"></script>',
    '/opencv.js': () => readFileSync('node_modules/@techstark/opencv-js/dist/opencv.js'),
    '/page.js': () => outputFiles[0]?.contents ?? '',
  };
  const server = createServer(({ url = '' }, response) => {
    response.setHeader('content-type', url.endsWith('.js') ? 'text/javascript' : 'text/html');
    response.end(files[url]?.() ?? '');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const folder = mkdtempSync(join(tmpdir(), 'vision-speed-'));
  let onEnd = () => {};
  const hasEnded = new Promise<void>((resolve) => (onEnd = resolve));
  const shell = createChromiumShell({ version: '0.0.1', userDataDir: folder, endProcess: onEnd });
  try {
    await shell.app.whenReady();
    const page = shell.windows.create({ title: 'Speed', width: 400, height: 300 });
    const loaded = new Promise<void>((resolve) => page.on('load', resolve));
    page.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    await loaded;
    // The browser still compiles OpenCV for a while after the page has loaded.
    const script = `new Promise((done) => {
      const look = () => (globalThis.cv?.Mat ? done(compare(cv)) : setTimeout(look, 50));
      look();
    })`;
    const results = (await page.evaluate(script)) as Compared[];
    return results
      .map(({ what, ourMs, otherMs, isSame }, index) => {
        const limit = LIMITS[index] ?? 0;
        const [share, times] = [ourMs / otherMs, `${ourMs.toFixed(2)} ms to ${otherMs.toFixed(2)} ms`];
        console.log(
          `${what}: ${share.toFixed(2)} of the other's time (${times}; at most ${limit})${isSame ? '' : ', and ANOTHER RESULT'}`,
        );
        return isSame && share <= limit;
      })
      .every(Boolean);
  } finally {
    shell.app.exit();
    await hasEnded;
    server.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

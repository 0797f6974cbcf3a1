/** Serves the service's pages. Reads their files for each request, so that an edit shows after a reload. */
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface Pages {
  /** Off in most tests, because the live preview takes as much processor time as OBS. */
  isPreviewShown: boolean;
}

export const newPages = (): Pages => ({ isPreviewShown: false });

function findRoot(folder: string): string {
  return existsSync(join(folder, 'package.json')) ? folder : findRoot(dirname(folder));
}

const root = findRoot(dirname(fileURLToPath(import.meta.url)));

const page = (file: string, type: string) => (): Response =>
  new Response(readFileSync(join(root, file)), { headers: { 'content-type': type, 'cache-control': 'no-store' } });

const script = (file: string) => page(file, 'text/javascript; charset=utf-8');

export const appPage = page('dev/service/pages/app.html', 'text/html; charset=utf-8');
export const appScript = script('dev/service/pages/app.js');
export const chatScript = script('dev/service/pages/chat.js');
export const musicScript = script('dev/service/pages/music.js');
export const previewScript = ({ isPreviewShown }: Pages): Response =>
  script(`dev/service/pages/${isPreviewShown ? 'preview' : 'no-preview'}.js`)();
export const scenesScript = script('dev/service/pages/scenes.js');
export const visionPage = page('dev/service/pages/vision.html', 'text/html; charset=utf-8');
export const visionScript = script('dev/service/pages/vision.js');
export const detectorScript = script('dev/service/pages/detector.js');
/** `npm start` and the tests build these scripts with scripts/vision-scripts.mjs. */
export const visionModule = (name: string) => script(`dist/vision/vision-${basename(name)}.js`)();
export const flvPlayer = script('node_modules/mpegts.js/dist/mpegts.js');

export function messagePage(text: string, status = 200): Response {
  const html = `<!doctype html><title>Vesk.Stream</title><p style="font:1.2rem system-ui;margin:4rem">${text}</p>`;
  return new Response(html, { status, headers: { 'content-type': 'text/html; charset=utf-8' } });
}

/**
 * Serves the web pages of the stand-in for the service. Reads a page's file again for each request, so that a developer
 * sees an edit after a reload.
 */
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface Pages {
  /**
   * Whether the main page plays a live preview of the picture that viewers get. Most tests leave the preview out,
   * because it takes as much processor time as OBS.
   */
  isPreviewShown: boolean;
}

export const newPages = (): Pages => ({ isPreviewShown: false });

/** Finds the project's folder, which contains package.json, in or above `folder`. */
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
/**
 * Returns a script with which a web page recognises events on a game's screen. `npm start` and the tests build these
 * scripts with scripts/vision-scripts.mjs.
 */
export const visionModule = (name: string) => script(`dist/vision/vision-${basename(name)}.js`)();
export const flvPlayer = script('node_modules/mpegts.js/dist/mpegts.js');

export function messagePage(text: string, status = 200): Response {
  const html = `<!doctype html><title>Vesk.Stream</title><p style="font:1.2rem system-ui;margin:4rem">${text}</p>`;
  return new Response(html, { status, headers: { 'content-type': 'text/html; charset=utf-8' } });
}

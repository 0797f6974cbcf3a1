/** The service's pages, read from their files at each request, so that an edit shows on reload. */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Found from the repository's root, since a bundle of this module lies elsewhere than its source. */
function findPages(folder: string): string {
  return existsSync(join(folder, 'package.json')) ? join(folder, 'dev/service/pages') : findPages(dirname(folder));
}

const pages = findPages(dirname(fileURLToPath(import.meta.url)));

const page = (name: string, type: string) => (): Response =>
  new Response(readFileSync(join(pages, name)), { headers: { 'content-type': type, 'cache-control': 'no-store' } });

export const appPage = page('app.html', 'text/html; charset=utf-8');
export const appScript = page('app.js', 'text/javascript; charset=utf-8');

export function messagePage(text: string, status = 200): Response {
  const html = `<!doctype html><title>Vesk.Stream</title><p style="font:1.2rem system-ui;margin:4rem">${text}</p>`;
  return new Response(html, { status, headers: { 'content-type': 'text/html; charset=utf-8' } });
}

/** Signing in, and links that leave the service's pages for a browser. */
import type { Shell, ShellWindow } from '#platform/shell/shell.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import { createBrowserOpener } from './browser-window.ts';
import { createHandOver } from './hand-over.ts';
import { createExternalOauthInterceptor } from './route-navigation.ts';

export interface SignInWorld {
  readonly apiFetch: ApiFetch;
  readonly baseUrl: string;
  readonly openInBrowser: Shell['desktop']['openInBrowser'];
  readonly mainWindow: () => ShellWindow | undefined;
}

/** Answers a function that keeps a window on the service's pages. */
export function createSignIn({ apiFetch, baseUrl, openInBrowser, mainWindow }: SignInWorld) {
  const openExternalAsWindow = createBrowserOpener(openInBrowser);
  const handOver = createHandOver({ apiFetch, baseUrl, openExternalAsWindow, mainWindow });
  return createExternalOauthInterceptor({ apiFetch, baseUrl, openExternalAsWindow, handOver });
}

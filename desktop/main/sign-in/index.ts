/** Signing in and leaving the service's pages: what of it the rest of the app needs. */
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

/** Answers what keeps a window on the service's pages. */
export function createSignIn({ apiFetch, baseUrl, openInBrowser, mainWindow }: SignInWorld) {
  const openExternalAsWindow = createBrowserOpener(openInBrowser);
  const handOver = createHandOver({ apiFetch, baseUrl, openExternalAsWindow, mainWindow });
  return createExternalOauthInterceptor({ apiFetch, baseUrl, openExternalAsWindow, handOver });
}

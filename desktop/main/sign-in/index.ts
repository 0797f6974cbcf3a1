/** Signs the streamer in, and opens links to other sites in a browser. */
import type { Shell, ShellWindow } from '#platform/shell/shell.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { Account } from '../app/account.ts';
import { createBrowserOpener } from './browser-window.ts';
import { createHandOver } from './hand-over.ts';
import { createExternalOauthInterceptor } from './route-navigation.ts';

export interface SignInWorld {
  readonly apiFetch: ApiFetch;
  readonly baseUrl: string;
  readonly openInBrowser: Shell['desktop']['openInBrowser'];
  readonly mainWindow: () => ShellWindow | undefined;
  readonly account: Pick<Account, 'signingIn' | 'signedIn'>;
}

/**
 * Creates the function that controls links in a window: pages of the service open in the window, and other sites open
 * in a browser.
 */
export function createSignIn({ apiFetch, baseUrl, openInBrowser, mainWindow, account }: SignInWorld) {
  const openExternalAsWindow = createBrowserOpener(openInBrowser);
  const { signingIn, signedIn } = account;
  const handOver = createHandOver({ apiFetch, baseUrl, openExternalAsWindow, mainWindow, signingIn });
  return createExternalOauthInterceptor({ apiFetch, baseUrl, openExternalAsWindow, handOver, signedIn });
}

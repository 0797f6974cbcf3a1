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
  readonly account: Pick<Account, 'signingIn' | 'pageLoaded'>;
}

/** Returns a function that must be called with each window whose links may lead to other sites or to the sign-in. */
export function createSignIn({ apiFetch, baseUrl, openInBrowser, mainWindow, account }: SignInWorld) {
  const openExternalAsWindow = createBrowserOpener(openInBrowser);
  const { signingIn, pageLoaded } = account;
  const handOver = createHandOver({ apiFetch, baseUrl, openExternalAsWindow, mainWindow, signingIn });
  return createExternalOauthInterceptor({ apiFetch, baseUrl, openExternalAsWindow, handOver, pageLoaded });
}

/** Decides for each link on a page of the service whether the app's window opens it or a browser. */
import type { ShellWindow } from '#platform/shell/shell.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import { filledText, recordOf } from '#shared/outside-data.ts';
import type { OpenExternalAsWindow } from './browser-window.ts';
import { classifyUrl } from './classify-url.ts';
import type { HandOver } from './hand-over.ts';

export interface NavigationWorld {
  readonly apiFetch: ApiFetch;
  readonly baseUrl: string;
  readonly openExternalAsWindow: OpenExternalAsWindow;
  readonly handOver: HandOver;
  /** Called after each page load, to check whether somebody has signed in. */
  readonly pageLoaded: () => void;
}

export function createExternalOauthInterceptor(world: NavigationWorld): (window: ShellWindow) => void {
  const { apiFetch, baseUrl, openExternalAsWindow, handOver, pageLoaded } = world;
  const baseOrigin = new URL(baseUrl).origin;
  /** The service's sign-in site. The app asks for it in advance, because it must decide at once where a link opens. */
  let ssoAuthOrigin: string | null = null;

  const refreshSsoAuthOrigin = async () => {
    const { ok, data } = await apiFetch('/api/sso/config');
    if (!ok) return; // The last known sign-in site stays in use.
    const { enabled, authOrigin } = recordOf(data);
    const origin = filledText(authOrigin) ?? '';
    ssoAuthOrigin = enabled === true && /^https?:\/\//.test(origin) ? origin.replace(/\/+$/, '') : null;
  };

  /** A link that doesn't stay in the app opens in a browser. */
  const staysInApp = (rawUrl: string): boolean => {
    if (!URL.canParse(rawUrl)) return true;
    const url = new URL(rawUrl);
    const route = classifyUrl(url, baseOrigin, ssoAuthOrigin);
    if (route === 'handoff') void handOver.openWithHandoff(url);
    if (route === 'claim') void handOver.openWithClaim(url);
    if (route === 'external') void openExternalAsWindow(url.href);
    return route === 'in-app';
  };

  return function attachExternalOauthInterceptor(window) {
    void refreshSsoAuthOrigin();
    // A PC that has just started is often not online yet, so the app asks again after each page load.
    window.on('load', () => {
      pageLoaded();
      void refreshSsoAuthOrigin();
    });
    window.filterNavigations(staysInApp);
    window.filterNewWindows(staysInApp);
    // A page may open another window, for example a chat in which viewers post links.
    window.on('window-opened', attachExternalOauthInterceptor);
  };
}

/** Decides for each link on a page of the service whether the app's window opens it or a browser on the PC. */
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

/**
 * Returns a function that takes a window of the app and makes some of its links open in a browser: links to other
 * sites, and links for signing in.
 */
export function createExternalOauthInterceptor(world: NavigationWorld): (window: ShellWindow) => void {
  const { apiFetch, baseUrl, openExternalAsWindow, handOver, pageLoaded } = world;
  const baseOrigin = new URL(baseUrl).origin;
  /**
   * The address of the service's sign-in site. The app asks for it in advance, since it must decide at once where a
   * link opens.
   */
  let ssoAuthOrigin: string | null = null;

  const refreshSsoAuthOrigin = async () => {
    const { ok, data } = await apiFetch('/api/sso/config');
    if (!ok) return; // If the service doesn't answer, the last known address of the sign-in site stays in use.
    const { enabled, authOrigin } = recordOf(data);
    const origin = filledText(authOrigin) ?? '';
    ssoAuthOrigin = enabled === true && /^https?:\/\//.test(origin) ? origin.replace(/\/+$/, '') : null;
  };

  /** Returns true if the app's window may open the link. Otherwise, opens the link in a browser and returns false. */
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
    // A PC that has just started is often not online yet, so the app asks for the address of the sign-in site again
    // when a page has loaded.
    window.on('load', () => {
      pageLoaded();
      void refreshSsoAuthOrigin();
    });
    window.filterNavigations(staysInApp);
    window.filterNewWindows(staysInApp);
    // A page may open another window, for example a chat in which viewers post links. In that window, too, links to
    // other sites open in a browser.
    window.on('window-opened', attachExternalOauthInterceptor);
  };
}

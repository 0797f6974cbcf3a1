/** Decides for each link of a service page whether the window follows it or a browser on the PC does. */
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
  /** Called when a page has loaded, since another account may have signed in with it. */
  readonly signedIn: () => void;
}

/** Returns a function that applies these rules to a window. */
export function createExternalOauthInterceptor(world: NavigationWorld): (window: ShellWindow) => void {
  const { apiFetch, baseUrl, openExternalAsWindow, handOver, signedIn } = world;
  const baseOrigin = new URL(baseUrl).origin;
  /** The identity host's origin, fetched in advance: a link must be decided at once. */
  let ssoAuthOrigin: string | null = null;

  const refreshSsoAuthOrigin = async () => {
    const { ok, data } = await apiFetch('/api/sso/config');
    if (!ok) return; // The last known origin stays.
    const { enabled, authOrigin } = recordOf(data);
    const origin = filledText(authOrigin) ?? '';
    ssoAuthOrigin = enabled === true && /^https?:\/\//.test(origin) ? origin.replace(/\/+$/, '') : null;
  };

  /** True if the window itself may open the link. */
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
    // A PC that has just started is often not online yet. Once a page has loaded, the service can be reached.
    window.on('load', () => {
      signedIn();
      void refreshSsoAuthOrigin();
    });
    window.filterNavigations(staysInApp);
    window.filterNewWindows(staysInApp);
    // The new window may be a chat, where viewers post links.
    window.on('window-opened', attachExternalOauthInterceptor);
  };
}

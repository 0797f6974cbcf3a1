/** Whether a link on a page opens in the app's window or in a browser. */
export type Route =
  /** The app's own window opens the link. */
  | 'in-app'
  /** A browser opens the link, which leads to another site. */
  | 'external'
  /** The streamer signs in to the service in a browser, for example with Twitch. The app is then signed in, too. */
  | 'claim'
  /** In a browser, the link connects a platform such as Twitch to the account with which the streamer uses the app. */
  | 'handoff';

/** The logout of the service's sign-in site opens in the app, because it must sign out the app and not the browser. */
export function classifyUrl(url: URL, baseOrigin: string, authOrigin: string | null): Route {
  if (url.origin === authOrigin && url.pathname === '/logout') return 'in-app';
  if (url.origin !== baseOrigin) return 'external';
  if (url.pathname.startsWith('/auth/login/')) return 'claim';
  return url.pathname.startsWith('/auth/') ? 'handoff' : 'in-app';
}

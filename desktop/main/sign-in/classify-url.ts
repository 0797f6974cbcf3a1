/** Tells where a page's link opens: in the app's window, or in a browser with or without a sign-in to carry over. */
export type Route =
  /** The window itself opens the link. */
  | 'in-app'
  /** The link leads to another site. */
  | 'external'
  /** Signing in to the service through an outside provider. */
  | 'claim'
  /** Connecting an outside platform to the account that is signed in. */
  | 'handoff';

/** The identity host's logout opens in the app, since it must end the app's own sign-in and not the browser's. */
export function classifyUrl(url: URL, baseOrigin: string, authOrigin: string | null): Route {
  if (url.origin === authOrigin && url.pathname === '/logout') return 'in-app';
  if (url.origin !== baseOrigin) return 'external';
  if (url.pathname.startsWith('/auth/login/')) return 'claim';
  return url.pathname.startsWith('/auth/') ? 'handoff' : 'in-app';
}

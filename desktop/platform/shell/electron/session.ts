/** The cookies, cache and permissions that all windows share. */
import { originOf } from '../bridge/origin.ts';
import type { ShellSession } from '../shell.ts';
import { requestText } from '../web-request.ts';
import type { Electron } from './electron.ts';

export function createSession({ session }: Pick<Electron, 'session'>): ShellSession {
  return {
    grantPermissionsTo(origin) {
      const isGranted = (permission: string, url: string) => permission !== 'openExternal' && originOf(url) === origin;
      session.defaultSession.setPermissionRequestHandler((_page, permission, answer, { requestingUrl }) =>
        answer(isGranted(permission, requestingUrl)),
      );
      session.defaultSession.setPermissionCheckHandler((_page, permission, requestingOrigin) =>
        isGranted(permission, requestingOrigin),
      );
    },
    clearHttpCache: () => session.defaultSession.clearCache(),
    saveCookies: () => session.defaultSession.cookies.flushStore(),
    request(url, request) {
      const fetch = (address: string, init: RequestInit) =>
        session.defaultSession.fetch(address, { ...init, credentials: 'include', cache: 'no-store' });
      return requestText(fetch, url, request);
    },
  };
}

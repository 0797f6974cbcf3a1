import { expect, test } from 'vitest';
import { createEvents } from '#platform/shell/events.ts';
import type { ShellWindow, WindowEvents } from '#platform/shell/shell.ts';
import type { ApiResult } from '#protocol/api-result.ts';
import { createExternalOauthInterceptor } from './route-navigation.ts';

const LOGOUT = 'https://id.vesk.example/logout?next=/app';

test('the logout link opens in the app, also if the PC was not online when the app started', async () => {
  const offline: ApiResult = { ok: false, status: 0, data: null };
  const config = { enabled: true, authOrigin: 'https://id.vesk.example/' };
  const answers = [offline, { ok: true, status: 200, data: config }, offline];
  const { on, emit } = createEvents<WindowEvents>();
  let staysInApp = (_url: string) => false;
  const window: Partial<ShellWindow> = {
    on,
    filterNavigations: (isAllowed) => void (staysInApp = isAllowed),
    filterNewWindows: () => undefined,
  };
  const never = async () => undefined;
  const attach = createExternalOauthInterceptor({
    apiFetch: async () => answers.shift() ?? offline,
    baseUrl: 'https://vesk.example',
    openExternalAsWindow: never,
    handOver: { openWithHandoff: never, openWithClaim: never },
    pageLoaded: () => undefined,
  });
  attach(window as ShellWindow);
  const routes = [];
  for (let loads = 0; loads < 3; loads++) {
    await new Promise(setImmediate);
    routes.push(staysInApp(LOGOUT));
    emit('load');
  }
  expect(routes).toEqual([false, true, true]);
});

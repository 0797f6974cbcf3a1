/**
 * Lets the streamer sign in to the app in a browser, where they can use their saved passwords. For connecting a
 * platform, it signs the browser in to the account that the app uses.
 */
import type { ShellWindow } from '#platform/shell/shell.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import { filledText, recordOf } from '#shared/outside-data.ts';
import type { OpenExternalAsWindow } from './browser-window.ts';

const POLL_INTERVAL_MS = 3000;
/** After so many polls, the service has dropped the sign-in anyway. */
const MAX_POLLS = 100;

export interface HandOverWorld {
  readonly apiFetch: ApiFetch;
  /** Without a slash at the end. */
  readonly baseUrl: string;
  readonly openExternalAsWindow: OpenExternalAsWindow;
  readonly mainWindow: () => ShellWindow | undefined;
  /** Called just before the main window gets the cookie that signs it in. */
  readonly signingIn: () => void;
}

export interface HandOver {
  readonly openWithHandoff: (url: URL) => Promise<void>;
  readonly openWithClaim: (url: URL) => Promise<void>;
}

export function createHandOver(world: HandOverWorld): HandOver {
  const { apiFetch, baseUrl, openExternalAsWindow, mainWindow, signingIn } = world;

  const requestToken = async (path: string) => {
    const { ok, data } = await apiFetch(path, { method: 'POST', body: {} });
    return ok ? filledText(recordOf(data).token) : undefined;
  };

  /** Resolves to the secret that signs the app in, or to undefined if the service has dropped the sign-in. */
  const waitForSecret = async (token: string): Promise<string | undefined> => {
    const path = `/api/desktop-auth/poll?token=${encodeURIComponent(token)}`;
    return new Promise((resolve) => {
      let polls = 0;
      const end = (secret?: string) => {
        clearInterval(timer);
        resolve(secret);
      };
      const poll = async () => {
        const { ok, status, data } = await apiFetch(path);
        const answer = recordOf(data);
        const secret = filledText(answer.redeemSecret);
        if (status === 404 || status === 410) end();
        else if (ok && answer.status === 'ready' && secret) end(secret);
      };
      const timer = setInterval(() => {
        polls += 1;
        if (polls > MAX_POLLS) end();
        else void poll();
      }, POLL_INTERVAL_MS).unref();
    });
  };

  return {
    async openWithHandoff(url) {
      const token = await requestToken('/api/handoff/create');
      await openExternalAsWindow(token ? withParameter(url, 'handoff', token) : url.href);
    },

    async openWithClaim(url) {
      const token = await requestToken('/api/desktop-auth/start');
      await openExternalAsWindow(token ? withParameter(url, 'dc', token) : url.href);
      const secret = token && (await waitForSecret(token));
      const window = secret && mainWindow();
      if (!window) return;
      signingIn();
      window.load(`${baseUrl}/api/desktop-auth/redeem?secret=${encodeURIComponent(secret)}`);
    },
  };
}

function withParameter(url: URL, name: string, value: string): string {
  const changed = new URL(url);
  changed.searchParams.set(name, value);
  return changed.href;
}

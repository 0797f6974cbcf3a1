/** Keeps the PC awake, lets pages use camera and microphone, tells them the app's version and opens their links. */
import type { Shell } from '#platform/shell/shell.ts';
import type { Feature } from './feature.ts';

export interface PcWorld extends Pick<Shell, 'app' | 'desktop' | 'session'> {
  /** The service's pages, which may use camera and microphone. */
  readonly pageOrigin: string;
}

export function createPc({ app, desktop, session, pageOrigin }: PcWorld) {
  return {
    handlers: {
      'app.version': () => app.version,
      'shell.openExternal': (url: string | undefined) => ({ ok: url !== undefined && desktop.openInBrowser(url) }),
    },
    whenReady: {
      '[perm] could not set media permission handlers': () => session.grantPermissionsTo(pageOrigin),
      '[startup] powerSaveBlocker failed': () =>
        console.log(`[startup] powerSaveBlocker prevent-app-suspension active (id=${desktop.blockSuspension()})`),
    },
    whenQuitting: () => ({ '[quit] cookies': session.saveCookies }),
  } satisfies Feature;
}

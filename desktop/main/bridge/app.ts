/** What pages ask of the app itself. */
import type { ShellDesktop } from '#platform/shell/shell.ts';
import type { BridgeHandlers } from '#protocol/bridge.ts';

export interface AppWorld {
  readonly version: string;
  readonly openInBrowser: ShellDesktop['openInBrowser'];
}

export function appHandlers({
  version,
  openInBrowser,
}: AppWorld): Pick<BridgeHandlers, 'app.version' | 'shell.openExternal'> {
  return {
    'app.version': () => version,
    'shell.openExternal': (url) => ({ ok: url !== undefined && openInBrowser(url) }),
  };
}

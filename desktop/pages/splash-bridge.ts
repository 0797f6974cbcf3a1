/** The bridge script of the splash. Its page hears how far the start has come and can't ask for anything. */
import type { BridgeHost } from '#protocol/bridge-host.ts';
import { withoutErrors } from './without-errors.ts';

export function installBridge(host: BridgeHost): void {
  host.publish('__zorvSplash', {
    onStatus: (listener: (text: unknown) => void) => host.subscribe('splash:status', withoutErrors(listener)),
  });
}

/** The bridge script of the splash, whose page hears how far the start has come and can ask for nothing. */
import type { BridgeHost } from '#protocol/bridge-host.ts';
import { withoutErrors } from './without-errors.ts';

export function installBridge(host: BridgeHost): void {
  host.publish('__zorvSplash', {
    onStatus: (listener: (text: unknown) => void) => host.subscribe('splash:status', withoutErrors(listener)),
  });
}

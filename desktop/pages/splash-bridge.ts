/** The splash screen hears how far the app's start has come. It can't send requests to the app. */
import type { BridgeHost } from '#protocol/bridge-host.ts';
import { withoutErrors } from './without-errors.ts';

export function installBridge(host: BridgeHost): void {
  host.publish('__zorvSplash', {
    onStatus: (listener: (text: unknown) => void) => host.subscribe('splash:status', withoutErrors(listener)),
  });
}

/**
 * Connects the page of the splash screen with the app. The page is told how far the app's start has come, and can ask
 * the app for nothing.
 */
import type { BridgeHost } from '#protocol/bridge-host.ts';
import { withoutErrors } from './without-errors.ts';

export function installBridge(host: BridgeHost): void {
  host.publish('__zorvSplash', {
    onStatus: (listener: (text: unknown) => void) => host.subscribe('splash:status', withoutErrors(listener)),
  });
}

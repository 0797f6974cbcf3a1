/** Gives the pages in the tests' windows an object `zorv`, with which they can reach the app. */
import type { BridgeHost } from '#protocol/bridge-host.ts';

export function installBridge(host: BridgeHost): void {
  host.publish('zorv', {
    version: () => host.request('app.version'),
    vision: {
      report: (reading: unknown) => host.request('vision:reading', reading),
      onStatus: (listener: (payload: unknown) => void) => host.subscribe('vision:status', listener),
    },
    kinds: ['alert', 'widget'],
    fail: () => host.request('test.fail'),
  });
  const user = host.launchArgs.find((arg) => arg.startsWith('--user='));
  if (user) host.publish('USER', user.slice('--user='.length));
}

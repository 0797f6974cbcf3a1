/** A process of its own, which gets one order, sends back log lines and the result, and is then ended by the app. */
import { killProcessTree, onParentGone } from '#platform/os/process-tree.ts';
import { receiveParentPort } from '#platform/shell/parent-port.ts';
import { setUpSteamGames, type SteamSetupOrder } from './setup.ts';

receiveParentPort((port) => {
  onParentGone(() => void killProcessTree(process.pid));
  // The order needs no check, since only `run-setup.ts` sends it.
  port.onMessage((order) => void setUpSteamGames(order as SteamSetupOrder, port.post).then(port.post));
});

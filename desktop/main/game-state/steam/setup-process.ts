/**
 * The process that sets up the Steam games. It takes one order, sends back log lines and the result, and is then ended.
 */
import { killProcessTree, onParentGone } from '#platform/os/process-tree.ts';
import { receiveParentPort } from '#platform/shell/parent-port.ts';
import { setUpSteamGames, type SteamSetup } from './setup.ts';

receiveParentPort((port) => {
  onParentGone(() => void killProcessTree(process.pid));
  // The order needs no check: run-setup.ts sends it.
  port.onMessage((order) => void setUpSteamGames(order as SteamSetup, port.post).then(port.post));
});

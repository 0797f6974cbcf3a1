/**
 * Makes CS2 and Dota 2 report to the app. The file runs in a separate process, which gets one order, sends back log
 * lines and the result, and is then ended by the app.
 */
import { killProcessTree, onParentGone } from '#platform/os/process-tree.ts';
import { receiveParentPort } from '#platform/shell/parent-port.ts';
import { setUpSteamGames, type SteamSetup } from './setup.ts';

receiveParentPort((port) => {
  onParentGone(() => void killProcessTree(process.pid));
  // The order to set up the games needs no check, since only run-setup.ts sends it.
  port.onMessage((order) => void setUpSteamGames(order as SteamSetup, port.post).then(port.post));
});

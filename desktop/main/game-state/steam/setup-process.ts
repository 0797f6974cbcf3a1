/** The process that sets up the Steam games: takes one order, tells its log lines and the result, and is then ended. */
import { killProcessTree, onParentGone } from '#platform/os/process-tree.ts';
import { receiveParentPort } from '#platform/shell/parent-port.ts';
import { setUpSteamGames, type SteamSetup } from './setup.ts';

receiveParentPort((port) => {
  onParentGone(() => void killProcessTree(process.pid));
  // Both ends are ours: see run-setup.ts.
  port.onMessage((order) => void setUpSteamGames(order as SteamSetup, port.post).then(port.post));
});

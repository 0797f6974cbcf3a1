/** Names that the preload script and the main process share. */

/** Pages send a `BridgeRequest` on this channel and get a `BridgeAnswer`. Foreign pages get nothing. */
export const REQUEST_CHANNEL = 'bridge:request';
export const PUSH_CHANNEL = 'bridge:push';

/** Launch arguments of the process that shows a window's page. `ORIGIN_FLAG` comes once for each origin. */
export const SCRIPT_FLAG = '--bridge-script=';
export const ORIGIN_FLAG = '--bridge-origin=';

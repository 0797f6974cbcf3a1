/** Names that the preload script and the main process share. */

/** Asked by a page with a `BridgeRequest`; answered with a `BridgeAnswer` or, to foreign pages, nothing. */
export const REQUEST_CHANNEL = 'bridge:request';
export const PUSH_CHANNEL = 'bridge:push';

/** Launch arguments of a window's renderer; `ORIGIN_FLAG` comes once for each origin. */
export const SCRIPT_FLAG = '--bridge-script=';
export const ORIGIN_FLAG = '--bridge-origin=';

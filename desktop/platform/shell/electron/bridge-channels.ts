/** How the preload script and the main process find each other. */

/** Asked by a page with a `BridgeRequest`; answered with a `BridgeAnswer` or, to foreign pages, nothing. */
export const REQUEST_CHANNEL = 'bridge:request';
export const PUSH_CHANNEL = 'bridge:push';

/** Launch arguments of a window's renderer. There is one of the second kind for each origin. */
export const SCRIPT_FLAG = '--bridge-script=';
export const ORIGIN_FLAG = '--bridge-origin=';

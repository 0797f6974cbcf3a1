/** The names that the script in each page and the main process both use to reach each other. */

/**
 * Pages send their requests to the main process on this channel, and get the answers there. Pages of foreign websites
 * get no answer.
 */
export const REQUEST_CHANNEL = 'bridge:request';
export const PUSH_CHANNEL = 'bridge:push';

/**
 * Electron starts the process that shows a window's page with these arguments. `ORIGIN_FLAG` is repeated for each
 * allowed origin.
 */
export const SCRIPT_FLAG = '--bridge-script=';
export const ORIGIN_FLAG = '--bridge-origin=';

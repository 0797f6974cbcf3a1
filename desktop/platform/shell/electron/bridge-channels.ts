/**
 * Names the channels for messages between pages and the main process, and the command-line arguments for a page's
 * process.
 */

/**
 * Pages send their requests to the main process on this channel, and get the answers there. Pages of foreign websites
 * get no answer.
 */
export const REQUEST_CHANNEL = 'bridge:request';
export const PUSH_CHANNEL = 'bridge:push';

/**
 * The process of a window's page gets these arguments from Electron. `SCRIPT_FLAG` names the script that connects the
 * page with the app. `ORIGIN_FLAG` is repeated for each origin whose pages may use the app.
 */
export const SCRIPT_FLAG = '--bridge-script=';
export const ORIGIN_FLAG = '--bridge-origin=';

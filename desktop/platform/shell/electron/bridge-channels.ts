/** The names of the channels and arguments that connect a page with the main process. */

export const REQUEST_CHANNEL = 'bridge:request';
export const PUSH_CHANNEL = 'bridge:push';

/**
 * Electron starts a page's process with these arguments. `SCRIPT_FLAG` names the script that connects the page with the
 * app. `ORIGIN_FLAG` is repeated for each origin whose pages may use the app.
 */
export const SCRIPT_FLAG = '--bridge-script=';
export const ORIGIN_FLAG = '--bridge-origin=';

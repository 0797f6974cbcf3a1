import type * as electron from 'electron';

/**
 * Electron's module is passed as an argument and never imported at the top of a file: on a PC without Electron, the
 * import would start a download and then fail.
 */
export type Electron = typeof electron;

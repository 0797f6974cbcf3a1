import type * as electron from 'electron';

/**
 * The type of Electron's module. The module is passed as an argument and never imported at the top of a file, because
 * on a PC without Electron the import would start a download and then fail.
 */
export type Electron = typeof electron;

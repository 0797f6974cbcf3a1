import type * as electron from 'electron';

/**
 * The Electron module of the main process. It is passed as an argument: importing it at the top of a file would start a
 * download, and then fail, wherever the program runs without Electron.
 */
export type Electron = typeof electron;

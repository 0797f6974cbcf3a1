import type * as electron from 'electron';

/**
 * Electron as its main process has it. It is handed in: importing the package at the top of a file would start a
 * download, and then fail, wherever the program runs without Electron.
 */
export type Electron = typeof electron;

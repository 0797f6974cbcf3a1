/**
 * Finds a program that comes with Windows by its full path: the search path could lead to another program of that name.
 */
import { win32 } from 'node:path';

/** `path` starts below the folder `System32`. */
export function windowsProgram(path: string): string {
  return win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', path);
}

/**
 * Finds programs that come with Windows by their full path. With the name alone, Windows could start another program of
 * that name.
 */
import { win32 } from 'node:path';

/** Returns the full path of a program in Windows' folder `System32`. `path` is relative to that folder. */
export function windowsProgram(path: string): string {
  return win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', path);
}

/** The full path of a program that comes with Windows: the search path could lead to another of the same name. */
import { win32 } from 'node:path';

/** Takes the path below `System32`. */
export function windowsProgram(path: string): string {
  return win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', path);
}

/** Where Windows keeps the programs that it brings. The search path could lead to others of the same names. */
import { win32 } from 'node:path';

/** By its path below `System32`. */
export function windowsProgram(path: string): string {
  return win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', path);
}

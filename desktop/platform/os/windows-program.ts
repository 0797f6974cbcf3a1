/** With the name alone, Windows could start another program of that name. */
import { win32 } from 'node:path';

/** `path` is relative to Windows' folder `System32`. */
export function windowsProgram(path: string): string {
  return win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', path);
}

/** Where programs keep their files for this user. Windows can copy the folder to the user's other PCs. */
import { homedir } from 'node:os';

export function roamingFolder(env: NodeJS.ProcessEnv = process.env): string {
  return env.APPDATA || homedir();
}

/** The folder for what programs keep for this user; on Windows it moves with them from PC to PC. */
import { homedir } from 'node:os';

export function roamingFolder(env: NodeJS.ProcessEnv = process.env): string {
  return env.APPDATA || homedir();
}

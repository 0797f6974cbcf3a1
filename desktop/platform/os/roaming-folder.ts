/** The folder where programs keep their files for this user. Windows can take it along to the user's other PCs. */
import { homedir } from 'node:os';

export function roamingFolder(env: NodeJS.ProcessEnv = process.env): string {
  return env.APPDATA || homedir();
}

/** Asks the registry of Windows where Steam is installed: for this user, then for the whole PC. */
import { execFileSync, type ExecFileSyncOptionsWithStringEncoding } from 'node:child_process';
import { windowsProgram } from '#platform/os/windows-program.ts';

const PLACES = [
  { key: 'HKCU\\Software\\Valve\\Steam', value: 'SteamPath' },
  { key: 'HKLM\\SOFTWARE\\WOW6432Node\\Valve\\Steam', value: 'InstallPath' },
];
const LIMIT_MS = 5000;
const MAX_OUTPUT_LEN = 8192;

/** Runs a program to its end and answers what it printed. */
export type RunSync = (
  program: string,
  args: readonly string[],
  options: ExecFileSyncOptionsWithStringEncoding,
) => string;

/** A bare name could start a program of that name in the current folder. */
const runReg: RunSync = (name, args, options) => execFileSync(windowsProgram(`${name}.exe`), args, options);

/** The folders it names, the user's first. A question without an answer is normal: Steam may not be there. */
export function readSteamRegistry(run: RunSync = runReg): string[] {
  return PLACES.flatMap(({ key, value }) => {
    try {
      const output = run('reg', ['query', key, '/v', value], {
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
        timeout: LIMIT_MS,
        killSignal: 'SIGKILL',
        windowsHide: true,
      });
      return parseSteamRegistryOutput(output, value) || [];
    } catch {
      return [];
    }
  });
}

/** The value of that name in the output of `reg query`, or empty text. */
export function parseSteamRegistryOutput(text: string, valueName: string): string {
  const line = new RegExp(`^\\s*${valueName}\\s+REG_[A-Z_]+\\s+(.*)$`, 'im');
  return line.exec(text.slice(0, MAX_OUTPUT_LEN))?.[1]?.trimEnd() ?? '';
}

/** Asks Windows something that only Windows PowerShell can tell or do, without a window and never for long. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { windowsProgram } from './windows-program.ts';

export interface PowershellRun {
  /** Fixed text. What varies goes into `values`, where it can't be taken for code. */
  readonly script: string;
  /** Environment variables of the script. */
  readonly values?: Readonly<Record<string, string>>;
  readonly limitMs: number;
  /** Windows's own edition when left out. */
  readonly program?: string;
}

const run = promisify(execFile);

/** Answers what the script printed. Fails when it doesn't start, reports an error, or is ended at its limit. */
export async function runPowershell({
  script,
  values,
  limitMs,
  program = windowsProgram('WindowsPowerShell\\v1.0\\powershell.exe'),
}: PowershellRun): Promise<string> {
  const running = run(program, ['-NoProfile', '-Command', script], {
    env: { ...process.env, ...values },
    timeout: limitMs,
    windowsHide: true,
  });
  running.child.stdin?.end(); // else it can wait for input
  try {
    return (await running).stdout;
  } catch (error) {
    // The message of a failed run repeats the whole script.
    if (running.child.pid === undefined) throw error;
    const end = running.child.killed ? `gave no answer within ${limitMs} ms` : 'reported an error';
    throw new Error(`Windows PowerShell ${end}`, { cause: error });
  }
}

/** Ends processes with everything that they started, and tells a process when its parent has ended. */
import { spawn } from 'node:child_process';
import { recordOf } from '#shared/outside-data.ts';
import { runPowershell } from './powershell.ts';
import { windowsProgram } from './windows-program.ts';

/**
 * Kills frozen processes, too. Outside Windows, the process must have been started with the option `detached`, or what
 * it started goes on.
 */
export async function killProcessTree(pid: number): Promise<void> {
  if (process.platform !== 'win32') {
    killGroup(pid);
    return;
  }
  const args = ['/PID', String(pid), '/T', '/F'];
  const killer = spawn(windowsProgram('taskkill.exe'), args, { stdio: 'ignore', windowsHide: true });
  await new Promise((resolve) => killer.once('exit', resolve).once('error', resolve));
}

function killGroup(pid: number): void {
  for (const target of [-pid, pid]) {
    try {
      process.kill(target, 'SIGKILL');
      return;
    } catch {
      // The process has already ended, or there is no group with this id.
    }
  }
}

const SWEEP_LIMIT_MS = 8000;
/** Compares the names, too, because Windows may have given the parent's id to several processes over time. */
const END_LEFT_BEHIND = `
  Get-CimInstance Win32_Process -Filter "ParentProcessId=$env:VESK_PARENT" | Where-Object {
    $_.Name -eq $env:VESK_NAME
  } | ForEach-Object { Stop-Process -Id $_.ProcessId -Force -ErrorAction SilentlyContinue }
  exit 0`;

/**
 * Kills what a dead process has left behind: on Windows the processes called `name`, elsewhere all, if the dead process
 * was started with the option `detached`. Never throws.
 */
export async function killLeftBehind(parent: number, name: string): Promise<void> {
  try {
    if (process.platform === 'win32') {
      const values = { VESK_PARENT: String(parent), VESK_NAME: name };
      await runPowershell({ script: END_LEFT_BEHIND, values, limitMs: SWEEP_LIMIT_MS });
    } else if (parent > 1) {
      process.kill(-parent, 'SIGKILL');
    }
  } catch {
    // Outside Windows, an error means that nothing was left behind.
  }
}

const LOOK_EVERY_MS = 500;

/** Also notices a parent that was killed. */
export function onParentGone(listener: () => void): void {
  const parent = process.ppid;
  const timer = setInterval(() => {
    if (process.ppid === parent && isRunning(parent)) return;
    clearInterval(timer);
    listener();
  }, LOOK_EVERY_MS).unref();
}

export function isRunning(pid: number): boolean {
  try {
    return pid > 0 && process.kill(pid, 0);
  } catch (error) {
    // `EPERM` means that the process runs, but with more rights than this process has.
    return recordOf(error).code === 'EPERM';
  }
}

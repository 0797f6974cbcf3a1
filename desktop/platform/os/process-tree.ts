/** Ends a process together with all processes that it started, and tells a child process when its parent has ended. */
import { spawn } from 'node:child_process';
import { recordOf } from '#shared/outside-data.ts';
import { runPowershell } from './powershell.ts';
import { windowsProgram } from './windows-program.ts';

/**
 * Kills a process and all processes that it started, even if they are frozen. Outside Windows, the process must have
 * been started with the option `detached`. Otherwise the processes that it started go on.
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
      // Nothing is left to kill: the process has already ended, or there is no group of processes with this id.
    }
  }
}

const SWEEP_LIMIT_MS = 8000;
/**
 * The PowerShell script that ends the processes of a dead parent. It also compares their names, because Windows may
 * have given the parent's id to several processes over time.
 */
const END_LEFT_BEHIND = `
  Get-CimInstance Win32_Process -Filter "ParentProcessId=$env:VESK_PARENT" | Where-Object {
    $_.Name -eq $env:VESK_NAME
  } | ForEach-Object { Stop-Process -Id $_.ProcessId -Force -ErrorAction SilentlyContinue }
  exit 0`;

/**
 * Kills the processes with this name that a dead process has left behind. Outside Windows, the dead process must have
 * been started with the option `detached`, and everything that it has started is killed. Never throws.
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
    // Outside Windows, an error means that the process has left nothing behind.
  }
}

const LOOK_EVERY_MS = 500;

/** Calls `listener` when the process that started this process has ended, even if it was killed. */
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

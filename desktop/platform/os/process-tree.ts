/** Ends a process together with all processes that it started, and tells a child process when its parent has ended. */
import { spawn } from 'node:child_process';
import { recordOf } from '#shared/outside-data.ts';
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

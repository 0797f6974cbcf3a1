/**
 * Ends every process that runs from a folder of the app's own OBS, but never the streamer's OBS. An OBS that still runs
 * after a crash would block the port that the studio needs, or go on publishing as if the streamer were live.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { runPowershell } from '#platform/os/powershell.ts';
import { killProcessTree } from '#platform/os/process-tree.ts';
import { isCount } from '#shared/outside-data.ts';

const SWEEP_LIMIT_MS = 8000;

/**
 * The PowerShell script that ends every process whose program lies in one of the given folders. Each folder name gets a
 * backslash at its end, so that it never matches the neighbour `<folder>-obs-portrait`.
 */
const SWEEP = `
  $prefixes = @($env:VESK_FOLDERS -split '\\|' | Where-Object { $_ })
  Get-CimInstance Win32_Process | Where-Object {
    $path = $_.ExecutablePath
    $path -and @($prefixes | Where-Object { $path.StartsWith($_, 'OrdinalIgnoreCase') })
  } | ForEach-Object { Stop-Process -Id $_.ProcessId -Force -ErrorAction SilentlyContinue }
  exit 0`;

export interface ReapOptions {
  /**
   * The ids of processes that `reapManagedObs` ends in any case, wherever their program files lie. Their child
   * processes are ended too.
   */
  readonly pids?: readonly (number | undefined)[];
}

/** Ends all processes that run from the given folders. Never throws, and gives up after a time limit. */
export async function reapManagedObs(baseDirs: readonly string[], { pids = [] }: ReapOptions = {}): Promise<void> {
  for (const pid of pids.filter(isCount)) void killProcessTree(pid).catch(() => undefined);
  const sweep = process.platform === 'win32' ? sweepWindows : sweepLinux;
  await sweep([...new Set(baseDirs)]).catch(() => undefined);
}

async function sweepWindows(baseDirs: readonly string[]): Promise<void> {
  const values = { VESK_FOLDERS: baseDirs.map(matchPrefix).join('|') };
  await runPowershell({ script: SWEEP, values, limitMs: SWEEP_LIMIT_MS });
}

/**
 * Ends all processes on Linux whose command line begins with one of the given folders. `/proc` is read synchronously,
 * because asynchronous reads took ten times as long.
 */
async function sweepLinux(baseDirs: readonly string[]): Promise<void> {
  for (const pid of readdirSync('/proc').map(Number).filter(isCount)) {
    try {
      const [program = ''] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
      if (baseDirs.some((baseDir) => reapMatches(baseDir, program))) process.kill(pid, 'SIGKILL');
    } catch {
      // A process in the list of `/proc` may have ended meanwhile.
    }
  }
}

export function reapMatches(baseDir: string, exePath: string): boolean {
  const comparable = (path: string) => path.replaceAll('/', '\\').toLowerCase();
  return baseDir !== '' && comparable(exePath).startsWith(comparable(matchPrefix(baseDir)));
}

export function matchPrefix(baseDir: string): string {
  return `${baseDir.replace(/[\\/]+$/, '')}\\`;
}

/**
 * Ends every process that runs from a managed OBS folder, and none other. What a crash leaves behind would keep the port
 * of the next OBS, or go on publishing and be taken for a live stream.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { runPowershell } from '#platform/os/powershell.ts';
import { killProcessTree } from '#platform/os/process-tree.ts';
import { isCount } from '#shared/outside-data.ts';

const SWEEP_LIMIT_MS = 8000;

/** A folder never matches its neighbour `<folder>-obs-portrait`: the prefix ends in a backslash. */
const SWEEP = `
  $prefixes = @($env:VESK_FOLDERS -split '\\|' | Where-Object { $_ })
  Get-CimInstance Win32_Process | Where-Object {
    $path = $_.ExecutablePath
    $path -and @($prefixes | Where-Object { $path.StartsWith($_, 'OrdinalIgnoreCase') })
  } | ForEach-Object { Stop-Process -Id $_.ProcessId -Force -ErrorAction SilentlyContinue }
  exit 0`;

export interface ReapOptions {
  /** Known processes are ended at once, together with all that they started. */
  readonly pids?: readonly (number | undefined)[];
}

/** Completes once the sweep has ended or was given up, and never fails. */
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
 * Development runs OBS from a script, which names the path that it was started by first on its command line. The system
 * answers from memory: waiting for each file by itself would take ten times as long.
 */
async function sweepLinux(baseDirs: readonly string[]): Promise<void> {
  for (const pid of readdirSync('/proc').map(Number).filter(isCount)) {
    try {
      const [program = ''] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
      if (baseDirs.some((baseDir) => reapMatches(baseDir, program))) process.kill(pid, 'SIGKILL');
    } catch {
      // It has just ended.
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

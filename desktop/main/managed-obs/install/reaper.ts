/**
 * Ends what runs from the folders of the app's own OBS. An OBS that is left over after a crash would block the studio's
 * port, or go on publishing as if the streamer were live.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { runPowershell } from '#platform/os/powershell.ts';
import { killProcessTree } from '#platform/os/process-tree.ts';
import { isCount } from '#shared/outside-data.ts';

const SWEEP_LIMIT_MS = 8000;

const SWEEP = `
  $prefixes = @($env:VESK_FOLDERS -split '\\|' | Where-Object { $_ })
  Get-CimInstance Win32_Process | Where-Object {
    $path = $_.ExecutablePath
    $path -and @($prefixes | Where-Object { $path.StartsWith($_, 'OrdinalIgnoreCase') })
  } | ForEach-Object { Stop-Process -Id $_.ProcessId -Force -ErrorAction SilentlyContinue }
  exit 0`;

export interface ReapOptions {
  /** The ids of processes that are ended in any case, with all their child processes. */
  readonly pids?: readonly (number | undefined)[];
}

/** Never throws, and gives up after a time limit. */
export async function reapManagedObs(baseDirs: readonly string[], { pids = [] }: ReapOptions = {}): Promise<void> {
  for (const pid of pids.filter(isCount)) void killProcessTree(pid).catch(() => undefined);
  const sweep = process.platform === 'win32' ? sweepWindows : sweepLinux;
  await sweep([...new Set(baseDirs)]).catch(() => undefined);
}

async function sweepWindows(baseDirs: readonly string[]): Promise<void> {
  const values = { VESK_FOLDERS: baseDirs.map(matchPrefix).join('|') };
  await runPowershell({ script: SWEEP, values, limitMs: SWEEP_LIMIT_MS });
}

/** Reads `/proc` synchronously, because asynchronous reads took ten times as long. */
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

/** With a backslash at its end, a folder never matches its neighbour `<folder>-obs-portrait`. */
export function matchPrefix(baseDir: string): string {
  return `${baseDir.replace(/[\\/]+$/, '')}\\`;
}

/**
 * Makes a Linux folder look like a Windows PC on which games run, with a shell script as PowerShell. Linux allows
 * backslashes in file names, so the app finds files by their Windows paths.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface WindowsPc {
  readonly env: NodeJS.ProcessEnv;
  readonly fortniteLog: string;
  /** The file exists as long as the League of Legends client runs. */
  readonly leagueLockfile: string;
  /** Starts a process that is named like a game and does nothing. */
  readonly run: (name: string) => ChildProcess;
  /** Starts a script in a process that is named like a game. The test can send messages to the process. */
  readonly start: (name: string, module: string, args: readonly string[]) => ChildProcess;
  readonly putInFront: (name: string) => void;
  /** PowerShell runs these shell commands in place of its normal work. Without commands, it works normally again. */
  readonly breakPowershell: (commands?: string) => void;
}

export function layWindows(folder: string): WindowsPc {
  const powershell = join(folder, 'win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  const inFront = join(folder, 'in-front');
  /** Lists the started games by paths such as `/proc/123/cmdline`, where Linux tells the name of a process. */
  const games = join(folder, 'games');
  const listProcesses = `
    printf '%s\\n' System Registry smss csrss wininit services lsass svchost
    cat /proc/[0-9]*/comm 2>/dev/null
    head -qz -n 1 $(cat '${games}') 2>/dev/null | tr '\\0' '\\n'`;
  const work = `
    case "$4" in
      *GetForegroundWindow*) printf 'VESK-FG:%s\\r\\n' "$(cat '${inFront}')" ;;
      *) printf '%s\\r\\n' "$(${listProcesses})" ;;
    esac`;
  const layPowershell = (commands = work) => {
    writeFileSync(powershell, `#!/bin/sh\n${commands}\n`, { mode: 0o755 });
  };
  const putInFront = (name: string) => writeFileSync(inFront, name);
  const own = (game: ChildProcess) => {
    appendFileSync(games, `/proc/${game.pid}/cmdline\n`);
    return game;
  };
  appendFileSync(games, '');
  layPowershell();
  putInFront('explorer');
  return {
    env: {
      PATH: process.env.PATH,
      HOME: folder,
      SystemRoot: join(folder, 'win'),
      SystemDrive: join(folder, 'C:'),
      LOCALAPPDATA: join(folder, 'Local'),
    },
    fortniteLog: join(folder, 'Local\\FortniteGame\\Saved\\Logs\\FortniteGame.log'),
    leagueLockfile: join(folder, 'C:\\Riot Games\\League of Legends\\lockfile'),
    run: (name) => own(spawn('sleep', ['600'], { argv0: name, stdio: 'ignore' })),
    start: (name, module, args) =>
      own(spawn(process.execPath, [module, ...args], { argv0: name, stdio: ['ignore', 'ignore', 'inherit', 'ipc'] })),
    putInFront,
    breakPowershell: layPowershell,
  };
}

/**
 * Makes a folder pass for a Windows PC on which games run. File names may hold backslashes here, so the app finds all
 * that it looks for by its Windows path. The PowerShell there lists the real processes.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface WindowsPc {
  readonly env: NodeJS.ProcessEnv;
  /** Where Fortnite writes its log. */
  readonly fortniteLog: string;
  /** What the League client leaves behind while it runs. */
  readonly leagueLockfile: string;
  /** Anything that runs under the name of a game. */
  readonly run: (name: string) => ChildProcess;
  /** A script under the name of a game, which hears messages. */
  readonly start: (name: string, module: string, args: readonly string[]) => ChildProcess;
  readonly putInFront: (name: string) => void;
  /** What PowerShell does in place of its work, as shell commands; its work again without them. */
  readonly breakPowershell: (commands?: string) => void;
}

export function layWindows(folder: string): WindowsPc {
  const powershell = join(folder, 'win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  const inFront = join(folder, 'in-front');
  /** Where Linux tells the names of the games of this PC, a line each. */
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

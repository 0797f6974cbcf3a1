/** Starts the process that makes CS2 and Dota 2 report to the app. */
import { killProcessTree } from '#platform/os/process-tree.ts';
import type { Shell, UtilityProcess } from '#platform/shell/shell.ts';
import type { SteamTitle } from '#protocol/game-state.ts';
import { errorText } from '#shared/error-text.ts';
import { STEAM_SETUP } from '../../app/files.ts';
import { nothingInstalled } from './cfg-installer.ts';
import type { Installs, SteamSetupOrder } from './setup.ts';

/** Reading the registry and all disks never takes that long. */
const LIMIT_MS = 45_000;

/** Never throws, and ends early when `until` is aborted. */
export type RunSteamSetup = (setup: SteamSetupOrder, until: AbortSignal) => Promise<Installs>;

export function createSteamSetup(
  startUtilityProcess: Shell['startUtilityProcess'],
  env: NodeJS.ProcessEnv,
  module = STEAM_SETUP,
): RunSteamSetup {
  return async (setup, until) => {
    try {
      // Each folder on a disk that doesn't answer blocks a thread.
      const withThreads = { ...env, UV_THREADPOOL_SIZE: '64' };
      const child = startUtilityProcess({ module, name: 'vesk-steam-setup', env: withThreads });
      // Doesn't wait for the end of the process, since ending a process can hang too.
      return await answerOf(child, setup, until).finally(() => void end(child));
    } catch (error) {
      if (!until.aborted) console.log(`[gamestate] the setup of the Steam games failed: ${errorText(error)}`);
      return { cs2: unfinished('cs2', error), dota2: unfinished('dota2', error) };
    }
  };
}

function answerOf(child: UtilityProcess, setup: SteamSetupOrder, until: AbortSignal): Promise<Installs> {
  for (const output of [child.stdout, child.stderr]) output.resume();
  return new Promise((resolve, reject) => {
    child.port.onMessage((message) => {
      if (typeof message === 'string') console.log(message);
      else resolve(message as Installs);
    });
    child.onExit((code) => reject(new Error(`it exited with ${code}`)));
    const limit = AbortSignal.any([until, AbortSignal.timeout(LIMIT_MS)]);
    limit.addEventListener('abort', () => reject(limit.reason), { once: true });
    child.onStart(child.handOverPort);
    child.port.post(setup);
  });
}

/** Also ends what the process has started: `reg`, for example, may still hang. */
async function end(child: UtilityProcess): Promise<void> {
  const pid = child.pid();
  if (pid !== undefined) await killProcessTree(pid);
}

function unfinished(title: SteamTitle, error: unknown) {
  return { ...nothingInstalled(title), reason: 'error', message: errorText(error) } as const;
}

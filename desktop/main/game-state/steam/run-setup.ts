/** Sets up the Steam games beside the main loop, and never for long. */
import { killProcessTree } from '#platform/os/process-tree.ts';
import type { Shell } from '#platform/shell/shell.ts';
import type { SteamTitle } from '#protocol/game-state.ts';
import { errorText } from '#shared/error-text.ts';
import { STEAM_SETUP } from '../../app/files.ts';
import { nothingInstalled } from './cfg-installer.ts';
import type { Installs, SteamSetup } from './setup.ts';

/** Longer than the registry and the disks may take one after the other. */
const LIMIT_MS = 45_000;

/** Never fails; ends early when `until` is aborted. */
export type RunSteamSetup = (setup: SteamSetup, until: AbortSignal) => Promise<Installs>;

export function createSteamSetup(
  startUtilityProcess: Shell['startUtilityProcess'],
  env: NodeJS.ProcessEnv,
  module = STEAM_SETUP,
): RunSteamSetup {
  return async (setup, until) => {
    // Threads for all folders: each one on a disk that doesn't answer blocks its own.
    const withThreads = { ...env, UV_THREADPOOL_SIZE: '64' };
    const child = startUtilityProcess({ module, name: 'vesk-steam-setup', env: withThreads });
    for (const output of [child.stdout, child.stderr]) output.resume();
    try {
      return await new Promise<Installs>((resolve, reject) => {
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
    } catch (error) {
      const pid = child.pid();
      // With a question to the registry that may still wait for its answer.
      if (pid !== undefined) await killProcessTree(pid);
      if (!until.aborted) console.log(`[gamestate] the setup of the Steam games failed: ${errorText(error)}`);
      return { cs2: unfinished('cs2', error), dota2: unfinished('dota2', error) };
    } finally {
      child.kill();
    }
  };
}

function unfinished(title: SteamTitle, error: unknown) {
  return { ...nothingInstalled(title), reason: 'error', message: errorText(error) } as const;
}

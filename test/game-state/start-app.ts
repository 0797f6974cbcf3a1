/** Starts the whole app on a PC that looks as if the game CS2 were installed. */
import { join } from 'node:path';
import type { GameStateStatus } from '#protocol/game-state.ts';
import type { Service } from '../../dev/service/service.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { laySteam } from '../../dev/games/steam-folder.ts';

export interface GamingPc {
  readonly folder: string;
  /** CS2 is installed outside Steam's main folder. */
  readonly cs2: string;
}

export function layGamingPc(): GamingPc {
  const folder = temporaryFolder();
  const { cs2 } = laySteam(join(folder, '.steam/steam'), join(folder, 'Library'));
  return { folder, cs2 };
}

/** Resolves when games can report their state to the app. */
export async function startWatching(service: Service, { folder }: GamingPc) {
  const app = await startApp({ service, folder });
  // The app begins to look for games after 25 s. Here it begins at once.
  await app.run(() => {
    const { setTimeout } = globalThis;
    const soon = (run: () => void, ms: number, ...args: []) => setTimeout(run, ms === 25_000 ? 0 : ms, ...args);
    Object.assign(globalThis, { setTimeout: soon });
  });
  const status = () => app.ask('zorv.gameState.status()') as Promise<GameStateStatus | null>;
  await eventually(async () => (await status())?.gsi.listening === true);
  return { app, status };
}

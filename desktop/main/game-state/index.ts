/** Finds out which game the streamer plays and how the match stands, and tells the service. */
import { sleep } from '#platform/os/sleep.ts';
import type { Shell } from '#platform/shell/shell.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { Feature } from '../app/feature.ts';
import type { Preferences } from '../app/preferences.ts';
import { runSteps } from '../app/steps.ts';
import { answering } from '../bridge/answers.ts';
import type { VisionWindow } from './reports/vision-door.ts';
import { createSteamSetup } from './steam/run-setup.ts';
import { createGameStateSupervisor, type GameStateSupervisor } from './supervisor.ts';

/** After the app's start, the PC is kept free for what a broadcast needs. */
const START_AFTER_MS = 25_000;

export interface GameStateWorld extends VisionWindow {
  readonly apiFetch: ApiFetch;
  readonly preferences: Preferences;
  readonly startUtilityProcess: Shell['startUtilityProcess'];
  readonly quitting: AbortSignal;
}

export function createGameState(world: GameStateWorld) {
  const { apiFetch, startUtilityProcess, quitting } = world;
  let supervisor: GameStateSupervisor | undefined;
  const gameState = () =>
    (supervisor ??= createGameStateSupervisor({
      ...world,
      platform: process.platform,
      env: process.env,
      post: (path, body) => apiFetch(path, { method: 'POST', body }),
      setUpSteamGames: createSteamSetup(startUtilityProcess, process.env),
    }));
  const startLater = async () => {
    await sleep(START_AFTER_MS);
    await runSteps({ '[gamestate] start threw': () => gameState().start() }, { isOver: () => quitting.aborted });
  };

  return {
    ingestVisionReading: (reading: unknown) => gameState().ingestVisionReading(reading),
    handlers: {
      /** Null until the detection has begun. */
      'gameState.status': answering(() => supervisor?.status() ?? null),
      'gameState.arm': (game = '') => gameState().arm(game),
    },
    whenReady: {
      '[gamestate] could not start': () => void startLater(),
    },
    whenQuitting: () => ({ '[gamestate] could not stop': () => supervisor?.stop() }),
  } satisfies Feature & Record<string, unknown>;
}

/**
 * Leaves out what has no part in a broadcast, such as the windows, when a simulated evening runs the app. The tests must
 * import this file before the app.
 */
import { vi } from 'vitest';
import type * as goLive from '../../desktop/main/go-live/index.ts';
import type * as managedObs from '../../desktop/main/managed-obs/index.ts';
import { obsHandlers } from '../../desktop/main/managed-obs/live/handlers.ts';
import { createObsControls } from '../../desktop/main/managed-obs/live/obs-controls.ts';
import type { StreamerAccessWorld } from '../../desktop/main/managed-obs/streamer-access.ts';
import type * as studio from '../../desktop/main/studio/index.ts';
import type * as windows from '../../desktop/main/windows/index.ts';
import { thisEvening } from './paper-launch.ts';

const { leftOut, nothing } = vi.hoisted(() => {
  const nothing = () => undefined;
  const leftOut =
    (create: string, feature: object = {}) =>
    async (original: () => Promise<object>) => ({ ...(await original()), [create]: () => feature });
  return { leftOut, nothing };
});

vi.mock('../../desktop/main/app/pc.ts', leftOut('createPc'));
vi.mock('../../desktop/main/app/self-update.ts', leftOut('createSelfUpdate'));
vi.mock('../../desktop/main/chatlog/index.ts', leftOut('createChatlog'));
vi.mock('../../desktop/main/game-state/index.ts', leftOut('createGameState'));
vi.mock('../../desktop/main/local-media/index.ts', leftOut('createLocalMedia'));
vi.mock('../../desktop/main/vision/index.ts', leftOut('createVision'));
vi.mock('../../desktop/main/streamer-obs/index.ts', leftOut('createStreamerObs', { isUserObsRunning: () => false }));
vi.mock(
  '../../desktop/main/scenes/index.ts',
  leftOut('createScenes', { withEdits: (told: unknown) => told, began: nothing, ending: nothing, ended: nothing }),
);
vi.mock('../../desktop/main/windows/index.ts', async (original) => ({
  ...(await original<typeof windows>()),
  createAppWindows: () => ({ mainWindow: nothing, openStreamerWindow: nothing, markStudioEstablished: nothing }),
}));

/** Lets pages change scenes and sounds in the studio. */
function pagesOfStudio({ restartingObs }: Pick<StreamerAccessWorld, 'restartingObs'>) {
  let studio: Pick<managedObs.ReadyHandle, 'ws' | 'remote'> | undefined;
  const running = () => (studio && !studio.ws.gone.aborted ? createObsControls(studio.remote) : undefined);
  return {
    ready: async ({ handle }: { readonly handle: managedObs.ReadyHandle }) => void (studio = handle),
    began: nothing,
    ending: nothing,
    ended: () => void (studio = undefined),
    handlers: obsHandlers(running, restartingObs),
  };
}

vi.mock('../../desktop/main/managed-obs/index.ts', async (original) => {
  const real = await original<typeof managedObs>();
  return {
    ...real,
    createStreamerAccess: pagesOfStudio,
    createManagedObs(world: managedObs.ManagedObsWorld) {
      const feature = real.createManagedObs(world);
      return { ...feature, launch: thisEvening.studio?.launchBy(feature.launch) };
    },
  };
});

/** On evenings without a hidden OBS, the test itself starts and ends the picture of the studio. */
vi.mock('../../desktop/main/studio/index.ts', async (original) => {
  const real = await original<typeof studio>();
  const { createStopReasons } = await import('../../desktop/main/studio/stop-reasons.ts');
  const foundStudio = ({ media: { streaming } }: studio.StudioWorld) =>
    ({
      isUp: () => true,
      arm({ goLive: word }: { goLive?: unknown } = {}) {
        if (word) streaming.setBroadcastIntent(true);
        return Promise.resolve({ ok: true, already: true });
      },
      isGoLiveWaiting: () => false,
      goLiveWithout: () => Promise.resolve(streaming.setBroadcastIntent(true)),
      turnOff: () => Promise.resolve({ ok: true }),
      endBroadcast: nothing,
      endedBySwitcher: nothing,
      follow: nothing,
      sourceChanged: nothing,
      current: nothing,
      running: nothing,
      stopReasons: createStopReasons(),
    }) satisfies goLive.GoLiveWorld['studio'] & Pick<studio.Studio, 'sourceChanged'>;
  return {
    ...real,
    createStudio: (world: studio.StudioWorld) => (thisEvening.studio ? real.createStudio(world) : foundStudio(world)),
  };
});

/** Go Live meets a hidden OBS that hangs, or that can't be started at all. */
import type { Random } from '#shared/testing/random.ts';
import { type App, startApp } from './app.ts';
import type { Evening } from './evening.ts';
import type { PaperClock } from './paper-clock.ts';
import { PaperStudio } from './paper-studio.ts';
import type { Origin } from './sources.ts';
import { createPass, createStage, PLATFORMS, type Stage } from './stage.ts';
import { Viewers } from './viewers.ts';

const NO_RELAY = { enabled: false, shared: { width: 1280, height: 720 } };

interface StartedEvening extends Stage {
  readonly app: App;
  readonly hiddenObs: PaperStudio;
  readonly pass: (ms: number) => Promise<void>;
}

const playUntilSeen =
  (expected: Origin, prepare: (stage: Stage) => void, press: (evening: StartedEvening) => Promise<void>): Evening =>
  async (random: Random, clock: PaperClock) => {
    const stage = createStage(random);
    const viewers = PLATFORMS.map((host) => new Viewers(host, stage.serverOf(host), stage.encoders, () => {}));
    const pass = createPass(stage, clock);
    stage.service.account.startWith(NO_RELAY);
    prepare(stage);
    const hiddenObs = new PaperStudio(stage.studio);
    const app = startApp(stage.pc, stage.service, hiddenObs);
    await pass(60_000);
    await press({ ...stage, app, hiddenObs, pass });
    for (const { name, latestLive } of viewers) {
      if (latestLive?.encoder.origin !== expected) throw new Error(`${name} doesn't show ${expected}`);
    }
  };

/** The streamer presses Go Live twice on this PC while the hidden OBS hangs, and then on the phone. */
export const playPressedAgainEvening = playUntilSeen(
  'the studio',
  () => {},
  async ({ app, hiddenObs, service, pass }) => {
    hiddenObs.hang();
    app.ask('golive.start', {});
    await pass(200);
    app.ask('golive.start', {});
    await pass(2000);
    service.state.relayStatus = { ...NO_RELAY, remoteGoLive: { since: 1, setup: 'pc_sends' } };
    await pass(75_000);
  },
);

/** The streamer has no scenes, so there is no hidden OBS. The phone is sending. */
export const playWithoutScenesEvening = playUntilSeen(
  'the phone',
  ({ service, phone }) => {
    service.state.scenes = [];
    phone.goLive();
  },
  async ({ app, pass }) => {
    app.ask('golive.start', {});
    await pass(5000);
  },
);

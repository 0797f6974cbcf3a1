/**
 * The streamer's OBS was on air with a larger picture than the studio sends. The next Go Live must show the studio,
 * although the size changes.
 */
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import { PaperStudio } from './paper-studio.ts';
import { createPass, createStage, PLATFORMS } from './stage.ts';
import { Viewers } from './viewers.ts';

/** The streamer presses Go Live `pauseMs` milliseconds after the streamer's OBS has stopped. */
export const playOtherSizeEvening =
  ({ isStudioWarm, pauseMs }: { readonly isStudioWarm: boolean; readonly pauseMs: number }): Evening =>
  async (random, clock) => {
    const stage = createStage(random);
    const { service, pc, phone, studio, obs, sizes } = stage;
    const viewers = PLATFORMS.map((host) => new Viewers(host, stage.serverOf(host), stage.encoders, () => {}));
    const pass = createPass(stage, clock);
    sizes.OBS = { width: 1920, height: 1080 };
    service.state.relayStatus = { enabled: false, shared: { width: 1280, height: 720 } };
    pc.preferences.obsAtLaunch = isStudioWarm;
    const app = startApp(pc, service, new PaperStudio(studio));
    await pass(15_000);
    obs.startStreaming();
    await pass(10_000);
    phone.goLive();
    await pass(20_000);
    app.ask('golive.stop', {});
    await pass(10_000);
    obs.stopStreaming();
    await pass(pauseMs);
    app.ask('golive.start', {});
    await pass(40_000);
    for (const { name, latestLive } of viewers) {
      if (latestLive?.encoder.origin !== 'the studio') throw new Error(`${name} doesn't show the studio`);
    }
  };

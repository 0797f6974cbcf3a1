/** A Go Live at a difficult moment, for example just after the relay was turned off. Viewers must see the picture. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import type { PaperService, ServiceMood } from './paper-service.ts';
import { PaperStudio } from './paper-studio.ts';
import type { Origin } from './sources.ts';
import { createPass, createStage, PLATFORMS } from './stage.ts';
import { Viewers } from './viewers.ts';

const DARK_MS = 3000;

export interface OtherWay {
  readonly goLiveOn: 'the page' | 'the studio pane' | 'the phone';
  /** Whether a broadcast over the relay is already on air when the streamer presses Go Live. */
  readonly isLive?: boolean;
  readonly isRelayOff?: boolean;
  /** Whether the streamer's settings at the service say that the relay is off, although the relay is on. */
  readonly isRelayUntold?: boolean;
  /** Whether the service answers so slowly that a Go Live doesn't wait for the answer. */
  readonly isServiceSlow?: boolean;
  /** Whether there is an "End for everyone" on another device first, and then a Go Live through the cloud studio. */
  readonly isEnded?: boolean;
  /** How the service behaves from the app's first change of a setting there until some time after the Go Live. */
  readonly moodAfterwards?: ServiceMood;
}

export const playOtherWayEvening =
  ({
    goLiveOn,
    isLive = false,
    isRelayOff = false,
    isRelayUntold = false,
    isServiceSlow = false,
    isEnded = false,
    moodAfterwards = 'answering',
  }: OtherWay): Evening =>
  async (random, clock) => {
    const stage = createStage(random);
    const { service, phone } = stage;
    const hosts = isEnded ? ['pod'] : PLATFORMS;
    const viewers = hosts.map((host) => new Viewers(host, stage.serverOf(host), stage.encoders, () => {}));
    const pass = createPass(stage, clock);
    const change = (more: object) => (service.state.relayStatus = { ...service.state.relayStatus, ...more });

    const isTold = !isRelayUntold;
    const shared = { studioDesired: isTold, cloudEnabled: isTold, width: 1280, height: 720 };
    change({ enabled: true, hostname: 'relay-a', key: 'relay', shared });
    const body = { podReady: true, ingestHost: 'pod', sessionKey: 'key', sessionId: 'session' };
    service.state.cloudStudio = { status: 200, body };
    const request: PaperService['request'] = async (url, sent) => {
      const answer = await service.request(url, sent);
      if (sent.method === 'PUT') service.mood = moodAfterwards;
      return answer;
    };
    const app = startApp(stage.pc, { request }, new PaperStudio(stage.studio));
    phone.goLive();
    await pass(30_000);
    if (isLive) app.ask('golive.start', {});
    // The app then has to start the studio for the Go Live, and reads the service's status in the meantime.
    if (goLiveOn === 'the studio pane') app.ask('studio.stop', undefined);
    await pass(10_000);
    if (isServiceSlow) service.mood = 'slow';
    if (isRelayOff) change({ enabled: false, shared: { ...shared, studioDesired: false, cloudEnabled: false } });
    if (isEnded) change({ forceEnd: true, shared: { ...shared, cloudStudioEnabled: true } });
    if (goLiveOn === 'the phone') change({ remoteGoLive: { since: 1, setup: 'pc_sends' } });
    else if (goLiveOn === 'the studio pane') app.ask('studio.start', undefined);
    else app.ask('golive.start', isEnded ? { mode: 'cloud-studio' } : {});
    await pass(20_000);
    service.mood = 'answering';
    await pass(40_000);

    const wanted: Origin = goLiveOn === 'the phone' ? 'the phone' : 'the studio';
    for (const { name, latestLive } of viewers) {
      const isLit = latestLive?.encoder.origin === wanted && steadyNow() - latestLive.at <= DARK_MS;
      if (!isLit) throw new Error(`${name} doesn't show ${wanted}`);
    }
  };

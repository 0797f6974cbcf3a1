/**
 * After a broadcast through the relay the streamer goes live in another way. Whatever ended the last broadcast, such as
 * turning the relay off, must not end the new one.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import type { PaperService, ServiceMood } from './paper-service.ts';
import { PaperStudio } from './paper-studio.ts';
import { FRAME_MS, type Origin } from './sources.ts';
import { createStage, PLATFORMS } from './stage.ts';
import { Viewers } from './viewers.ts';

const DARK_MS = 3000;

export interface OtherWay {
  readonly goLiveOn: 'the page' | 'the studio pane' | 'the phone';
  /** Whether the relay carries the studio's picture until the new Go Live. */
  readonly isLive?: boolean;
  readonly isRelayOff?: boolean;
  /** A Go Live has turned the relay on, but the streamer's settings still say that it is off. */
  readonly isRelayUntold?: boolean;
  /** The service takes longer to answer than a Go Live waits. */
  readonly isServiceSlow?: boolean;
  /** "End for everyone" was pressed elsewhere, and the new Go Live is for the cloud studio. */
  readonly isEnded?: boolean;
  /** How the simulated service answers once the app has written to it, until some time after the new Go Live. */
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
    const pass = async (ms: number) => {
      for (const until = steadyNow() + ms; steadyNow() < until;) {
        for (const { feed } of [phone, stage.studio]) feed?.sendNext();
        await clock.advance(FRAME_MS);
      }
    };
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
    // The studio has to start again for this Go Live, and meanwhile the app reads the service again.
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

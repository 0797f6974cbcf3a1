/**
 * After a broadcast through the relay the streamer presses Go Live on the phone, whose own picture this PC sends to the
 * platforms from then on.
 */
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import type { PaperService, ServiceMood } from './paper-service.ts';
import { PaperStudio } from './paper-studio.ts';
import { FRAME_MS } from './sources.ts';
import { createStage, PLATFORMS } from './stage.ts';
import { Viewers } from './viewers.ts';

const DARK_MS = 3000;

/**
 * The phone may also have written the mode itself, which has just turned the relay off. Once this PC has written it, the
 * service is in the given mood for a while.
 */
export const playPhoneEvening =
  (isModeWritten: boolean, mood: ServiceMood = 'answering'): Evening =>
  async (random, clock) => {
    const stage = createStage(random);
    const { service, phone } = stage;
    const viewers = PLATFORMS.map((host) => new Viewers(host, stage.serverOf(host), stage.encoders, () => {}));
    const pass = async (ms: number) => {
      for (const until = Date.now() + ms; Date.now() < until;) {
        for (const { feed } of [phone, stage.studio]) feed?.sendNext();
        await clock.advance(FRAME_MS);
      }
    };

    const shared = { studioDesired: true, cloudEnabled: true, width: 1280, height: 720 };
    service.state.relayStatus = { enabled: true, hostname: 'relay-a', key: 'relay', shared };
    const request: PaperService['request'] = async (url, sent) => {
      const answer = await service.request(url, sent);
      if (sent.method === 'PUT') service.mood = mood;
      return answer;
    };
    startApp(stage.pc, { request }, new PaperStudio(stage.studio));
    phone.goLive();
    await pass(30_000);
    const mode = { enabled: false, shared: { ...shared, studioDesired: false, cloudEnabled: false } };
    const remoteGoLive = { since: 1, setup: 'pc_sends' };
    service.state.relayStatus = { ...service.state.relayStatus, ...(isModeWritten && mode), remoteGoLive };
    await pass(20_000);
    service.mood = 'answering';
    await pass(40_000);
    for (const { name, latestLive } of viewers) {
      const isLit = latestLive?.encoder.origin === 'the phone' && Date.now() - latestLive.at <= DARK_MS;
      if (!isLit) throw new Error(`${name} doesn't show the phone`);
    }
  };

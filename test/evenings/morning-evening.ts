/**
 * A morning on which the media process crashes soon after the PC has woken up. When the streamer then goes live,
 * viewers must see the picture.
 */
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import { createPass, createStage, PLATFORMS } from './stage.ts';
import { Viewers } from './viewers.ts';

const NIGHT_MS = 9 * 3_600_000;

export const playMorningEvening: Evening = async (random, clock) => {
  const stage = createStage(random);
  const { service, pc, phone } = stage;
  const viewers = PLATFORMS.map((host) => new Viewers(host, stage.serverOf(host), stage.encoders, () => {}));
  const pass = createPass(stage, clock);
  service.state.relayStatus = { enabled: false };
  const app = startApp(pc, service);
  app.ask('irl.start', undefined);
  await pass(5000);
  clock.sleep(NIGHT_MS);
  phone.goLive();
  await pass(6000);
  pc.media?.end();
  await pass(1000);
  app.ask('golive.start', {});
  await pass(30_000);
  for (const { name, latestLive } of viewers) if (!latestLive) throw new Error(`${name} shows nothing after a Go Live`);
};

/**
 * The service and its relays fail together during a broadcast. The platforms can still be reached, so the app must send
 * to them directly.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import type { ServiceMood } from './paper-service.ts';
import { createPass, createStage, PLATFORMS } from './stage.ts';
import { Viewers } from './viewers.ts';
import { RETRY_MS } from './watch.ts';
import { Notices } from './what-the-streamer-hears.ts';

const OUTAGES = ['failing', 'silent', 'breaking off', 'closed for a moment'] as const satisfies ServiceMood[];
const DARK_MS = 3000;
/** How long the app may take to send to the platforms directly. It takes 15 s to notice a relay that reads no data. */
const MOVED_MS = 50_000;

export const playOutageEvening: Evening = async (random, clock, tell) => {
  const stage = createStage(random);
  const { service, pc, obs } = stage;
  const relays = ['relay-a', 'relay-b'] as const;
  const watch = (host: string) => new Viewers(host, stage.serverOf(host), stage.encoders, () => {});
  const [atPlatforms, atRelays] = [PLATFORMS.map(watch), relays.map(watch)];
  const isLit = ({ latestLive }: Viewers) => latestLive !== undefined && steadyNow() - latestLive.at <= DARK_MS;
  const soFar = { wantsToBeSeen: false, beganAt: 0, askedAt: 0 };
  const notices = new Notices(pc, soFar, {
    isSeen: () => [...atPlatforms, ...atRelays].some(isLit),
    isPictureHere: () => obs.feed !== undefined,
    delayMs: () => 0,
  });
  const pass = createPass(stage, clock, () => {
    const wrong = notices.check();
    if (wrong) throw new Error(wrong);
  });
  const turn = (mood: ServiceMood) => {
    tell(`the service is ${mood}`);
    service.mood = mood;
  };

  service.account.startWith({ enabled: true, hostname: 'relay-a', key: 'relay' });
  const usually = random.pick(['answering', 'nameless'] as const);
  turn(usually);
  const app = startApp(pc, service);
  await pass(10_000);
  const isTroubledBefore = random.chance(0.3);
  if (isTroubledBefore) turn(random.pick(OUTAGES));
  obs.startStreaming();
  soFar.wantsToBeSeen = true;
  await pass(10_000);
  turn(usually);
  await pass(isTroubledBefore ? RETRY_MS : random.int(0, 20_000));
  if (!atRelays.some(isLit)) throw new Error('no relay gets the broadcast');

  const isStuck = random.chance(0.3);
  const relaysGo = () => {
    tell(isStuck ? 'the relays take no more data' : 'the relays go away');
    for (const relay of relays) {
      if (isStuck) stage.serverOf(relay).isStuck = true;
      else stage.goAway(relay);
    }
  };
  const serviceGoes = () => turn(random.pick(OUTAGES));
  for (const go of random.chance(0.5) ? [relaysGo, serviceGoes] : [serviceGoes, relaysGo]) {
    go();
    if (random.chance(0.3)) {
      tell('a page loads');
      app.pageLoaded();
    }
    await pass(random.pick([0, 0, 1000, 5000]));
  }
  await pass(MOVED_MS);
  if (random.chance(0.3)) {
    tell('the media process dies');
    pc.media?.end();
    await pass(MOVED_MS);
  }
  const dark = atPlatforms.find((viewers) => !isLit(viewers));
  if (dark) throw new Error(`${dark.name} shows nothing, though it can be reached`);
};

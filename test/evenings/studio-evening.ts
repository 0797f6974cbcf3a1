/**
 * An evening with the studio that the app runs. Whatever happens, its picture is on air when the streamer has asked for it
 * and only then, there is never a second OBS, and in the end everything works again.
 */
import { recordOf } from '#shared/outside-data.ts';
import type { Random } from '#shared/testing/random.ts';
import { type App, startApp } from './app.ts';
import type { PaperClock } from './paper-clock.ts';
import { PaperStudio } from './paper-studio.ts';
import { FRAME_MS } from './sources.ts';
import { createStage, PLATFORMS, SIZES } from './stage.ts';
import { Viewers } from './viewers.ts';

const EVENTS = 25;
const OFF_AIR_MS = 5000;
/** A launch, the retries of a dead one, and those of the platforms. */
const ON_AIR_MS = 75_000;

export async function playStudioEvening(random: Random, clock: PaperClock, tell: (what: string) => void) {
  const stage = createStage(random);
  const { service, pc } = stage;
  const { state } = service;
  const studio = new PaperStudio(stage.studio);
  let app: App | undefined;
  /** "open": the picture may be on air, or not. */
  let wish: 'live' | 'open' | 'none' = 'none';
  let offAirBy = 0;
  let calmSince = Date.now();
  const wrongs: string[] = [];
  const viewers = PLATFORMS.map(
    (host) =>
      new Viewers(host, stage.serverOf(host), stage.encoders, ({ origin }) => {
        const isUnasked = wish === 'none' && Date.now() > offAirBy;
        if (origin === 'the studio' && isUnasked) wrongs.push(`the studio is on air unasked at ${host}`);
      }),
  );
  const isDark = () => viewers.some(({ latestLive }) => Date.now() - (latestLive?.at ?? 0) > 3000);

  const stop = () => {
    wish = state.relayStatus.remoteGoLive ? 'open' : 'none';
    offAirBy = Date.now() + OFF_AIR_MS;
  };
  const inApp = (act: (running: App) => void) => (app ? act(app) : false);
  const share = (more: object) => {
    const shared = { ...recordOf(state.relayStatus.shared), ...more };
    state.relayStatus = { ...state.relayStatus, shared };
  };
  const trouble = (begin: () => void) => () => {
    if (wish === 'live') wish = 'open';
    begin();
  };
  let commands = 0;

  const events: Record<string, () => unknown> = {
    'Go Live': () =>
      inApp(({ ask, streaming }) => {
        // Another broadcast, be it only its card, has to be stopped first.
        const isTaken = streaming.shadow.effectiveState === 'live' && !stage.studio.isStreaming;
        const isCalm = service.mood === 'answering' && studio.canLaunch && !stage.obs.isStreaming;
        wish = isCalm && !isTaken ? 'live' : 'open';
        ask('golive.start', {});
      }),
    Stop: () =>
      inApp(({ ask }) => {
        stop();
        ask('golive.stop', {});
      }),
    'the studio is turned on': () =>
      inApp(({ ask }) => {
        wish = 'open';
        ask('studio.start', undefined);
      }),
    'the studio is turned off': () =>
      inApp(({ ask }) => {
        stop();
        ask('studio.stop', undefined);
      }),
    'Go Live on the phone': () => {
      wish = 'open';
      state.relayStatus = { ...state.relayStatus, remoteGoLive: { since: ++commands, setup: 'pc_scenes_sends' } };
    },
    'the phone turns the studio on': () => {
      wish = 'open';
      share({ studioDesired: true });
    },
    'the phone turns the studio off': trouble(() => share({ studioDesired: false })),
    'another size': () => share(random.pick(SIZES)),
    'OBS starts streaming': trouble(() => stage.obs.startStreaming()),
    'OBS stops streaming': () => stage.obs.stopStreaming(),
    'the studio dies': () => inApp(({ process }) => process.enter(() => studio.die())),
    'the studio can not start': trouble(() => (studio.canLaunch = false)),
    'the studio can start': () => (studio.canLaunch = true),
    'the service has a bad day': trouble(() => (service.mood = random.pick(['slow', 'failing', 'silent']))),
    'the service answers': () => (service.mood = 'answering'),
    'the media process dies': () => (pc.media ? pc.media.end() : false),
    'the app is killed': () => inApp(({ process }) => process.end()),
    'the app starts': () => {
      if (app) return false;
      app = startApp(pc, service, studio);
      app.process.onEnd(() => {
        app = undefined;
        stop();
      });
      return true;
    },
  };

  const happens = (name: string): boolean => {
    tell(name);
    calmSince = Date.now();
    return events[name]?.() !== false;
  };
  const pass = async (ms: number) => {
    for (const until = Date.now() + ms; Date.now() < until;) {
      for (const { feed } of [stage.obs, stage.studio]) feed?.sendNext();
      await clock.advance(FRAME_MS);
      if (studio.running > 1) wrongs.push('two OBS run');
      if (wish === 'live' && Date.now() - calmSince > ON_AIR_MS && isDark())
        wrongs.push('Go Live stands, and it is dark');
      if (wrongs[0]) throw new Error(wrongs[0]);
    }
  };

  state.relayStatus = { enabled: false, shared: { width: 1280, height: 720 } };
  happens('the app starts');
  await pass(2000);
  const names = Object.keys(events);
  for (let count = 0; count < EVENTS; count += 1) {
    while (!happens(random.pick(names as [string, ...string[]])));
    await pass(random.pick([0, 200, 1000, 5000, 20_000, 90_000]));
  }

  for (const name of ['the service answers', 'the studio can start', 'OBS stops streaming', 'the app starts'])
    happens(name);
  const { remoteGoLive: _done, ...relayStatus } = state.relayStatus;
  state.relayStatus = relayStatus;
  await pass(120_000);
  for (const name of ['Stop', 'Go Live', 'Stop', 'Go Live']) {
    happens(name);
    await pass(ON_AIR_MS + 5000);
  }
  app?.quit();
  stop();
  await pass(10_000);
  if (studio.running > 0) throw new Error('an OBS outlives the app');
}

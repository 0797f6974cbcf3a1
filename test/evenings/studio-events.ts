/** What can happen on a simulated evening on which the app runs its hidden OBS. */
import { recordOf } from '#shared/outside-data.ts';
import type { Random } from '#shared/testing/random.ts';
import type { ServiceState } from '../../dev/service/routes.ts';
import { startApp } from './app.ts';
import { BAD_DAYS, type PaperService } from './paper-service.ts';
import type { Events } from './play-events.ts';
import { PLATFORMS, SIZES } from './stage.ts';
import type { StudioJudge } from './studio-judge.ts';
import type { StudioStage } from './studio-stage.ts';

const DELAY_SEC = [5, 20, 40] as const;
const NIGHT_MS = 9 * 3_600_000;

type Answer = ServiceState['cloudStudio'];
const CLOUD_STUDIO: readonly [Answer, ...Answer[]] = [
  { status: 200, body: { podReady: false, status: 'provisioning' } },
  { status: 200, body: { podReady: false, status: 'failed' } },
  { status: 200, body: { podReady: true, ingestHost: 'pod', sessionKey: 'key', sessionId: 'session' } },
  { status: 409, body: { error: 'input_busy', owner: 'phone' } },
];

export function pressesHere(random: Random, { service, phone }: StudioStage, judge: StudioJudge): Events {
  const press =
    (isSure: () => boolean, channel: 'golive.start' | 'studio.start', argument: { readonly mode?: string }) => () =>
      judge.inApp(({ ask }) => ask(channel, argument, judge.goLive(isSure(), argument.mode !== undefined)));
  // The app may refuse a Go Live while a broadcast is still on.
  const isObsNext = () => judge.picture.isObsNext && judge.app?.streaming.isBroadcasting === false;
  const goLive = press(() => judge.isStudioNext || isObsNext(), 'golive.start', {});
  const isCloudStudioNext = () => {
    const isReady = recordOf(service.state.cloudStudio.body).podReady === true;
    return judge.isStudioNext && isReady && judge.app?.streaming.isBroadcasting === false;
  };
  const goLiveInCloud = press(isCloudStudioNext, 'golive.start', { mode: 'cloud-studio' });
  return {
    'Go Live': [5, goLive],
    'Go Live is pressed twice'() {
      setTimeout(() => judge.quietMs <= 0 && goLive(), random.int(0, 1000));
      return goLive();
    },
    'Go Live as the phone connects'() {
      if (!judge.app || phone.feed) return false;
      const connect = () => {
        judge.picture.mayChange();
        phone.goLive();
      };
      setTimeout(connect, random.int(0, 2000));
      setTimeout(() => judge.quietMs <= 0 && goLive(), random.int(0, 2000));
      return true;
    },
    'Go Live over the relay': press(() => false, 'golive.start', { mode: 'cloud' }),
    'Go Live through the cloud studio'() {
      if (!service.isOwnerSignedIn) return false;
      if (judge.app) share(service.state, { studioDesired: true, cloudStudioEnabled: true });
      return goLiveInCloud();
    },
    'the studio is turned on': press(() => false, 'studio.start', {}),
    'the streamer takes the cloud studio over': () =>
      judge.inApp(({ ask }) => {
        judge.becomeUnsure();
        ask('cloudStudio.takeover', undefined);
      }),
    'the streamer no longer waits for the cloud studio': () =>
      judge.inApp(({ ask, streaming }) => {
        if (streaming.isBroadcasting) judge.becomeUnsure();
        else judge.broadcastEnds('Stop while the app knows of no broadcast');
        ask('cloudStudio.cancelGoLive', undefined);
      }),
    Stop: [
      3,
      () =>
        judge.inApp(({ ask }) => {
          judge.stop();
          ask('golive.stop', random.pick([{}, { mode: 'cloud' }]));
        }),
    ],
    'the studio is turned off': () =>
      judge.inApp(({ ask }) => {
        judge.stop();
        judge.interrupt();
        ask('studio.stop', undefined);
      }),
  };
}

/** The streamer presses a button on the phone or in the web app, and the app learns of it from the service. */
export function pressesElsewhere(random: Random, stage: StudioStage, judge: StudioJudge): Events {
  const { phone, service, platforms } = stage;
  let commands = 0;
  const atOnceOrLater = (press: () => void) => () => (random.chance(0.5) ? press() : judge.goElsewhere(press));
  const goLiveOnPhone = () => {
    const setup = random.pick(['pc_scenes_sends', 'pc_sends', 'pc_studio']);
    const isSure = setup === 'pc_sends' ? phone.feed !== undefined : setup === 'pc_scenes_sends';
    judge.goLiveElsewhere(isSure && judge.isPhoneHeard && judge.isStudioNext);
    // This Go Live is for the phone's picture alone, and the streamer knows whether the phone sends it.
    if (setup === 'pc_sends') judge.soFar.wantsToBeSeen = undefined;
    service.account.forgetOldGoLive();
    change(service.state, { remoteGoLive: { since: ++commands, setup } });
  };
  return whileSignedIn(service, {
    'Go Live on the phone': [2, atOnceOrLater(goLiveOnPhone)],
    'End for everyone': [3, () => judge.endElsewhere('endForEveryone', { forceEnd: true })],
    'the "End for everyone" is over': () => change(service.state, { forceEnd: false }),
    'the broadcast is stopped at the service'() {
      const shared = { ...recordOf(service.state.relayStatus.shared), studioDesired: false, cloudEnabled: false };
      judge.endElsewhere('relayOff', { enabled: false, shared });
    },
    'the phone leaves the cloud studio'() {
      judge.mayKeepOff();
      if (recordOf(service.state.relayStatus.shared).cloudStudioEnabled === true) judge.cloudStudioLeft();
      share(service.state, { cloudStudioEnabled: false });
    },
    'the cloud studio changes'() {
      if (judge.isLiveDue) judge.becomeUnsure();
      service.state.cloudStudio = random.pick(CLOUD_STUDIO);
      change(service.state, { cloudStudioInputOwner: service.state.cloudStudio.status === 409 ? 'phone' : 'desktop' });
    },
    'the phone turns the studio on': atOnceOrLater(() => {
      judge.goLiveElsewhere(judge.isStudioGoLive);
      share(service.state, { studioDesired: true });
    }),
    'the phone turns the studio off'() {
      judge.mayKeepOff();
      share(service.state, { studioDesired: false });
    },
    // The other platform stays on, so that viewers always see whether the broadcast is on air.
    'a platform is turned off': () => platforms.turn(PLATFORMS[1], false),
    'a platform is turned on': () => platforms.turn(PLATFORMS[1], true),
    'the service sets another size'() {
      judge.interrupt();
      share(service.state, random.pick(SIZES));
    },
  });
}

export function delayEvents(random: Random, { service }: StudioStage, judge: StudioJudge): Events {
  if (judge.lateMs === 0) return {};
  const set = (chooseSec: () => number) => () =>
    judge.inApp(({ ask }) => {
      judge.interrupt();
      const argument = { sec: chooseSec(), opts: { jumpCutConfirmed: true } };
      // The media process may crash before it answers.
      const onCrash = () => {};
      ask('delay.set', argument, () => {}, onCrash);
    });
  return {
    'a delay is set': set(() => random.pick(DELAY_SEC)),
    'the delay is removed': set(() => 0),
    'a delay is set on the phone'() {
      judge.interrupt();
      service.account.askForDelay({ intent: { targetSec: random.pick(DELAY_SEC), jumpCutConfirmed: true } });
    },
  };
}

export function sourceEvents({ obs, phone, hiddenObs, pc }: StudioStage, judge: StudioJudge): Events {
  return {
    'OBS starts streaming': [
      3,
      () => {
        // While the app's server is closed, OBS only shows "Failed to connect to server", and doesn't try again.
        if (judge.isHandedOver || !pc.ingest) return false;
        judge.mayKeepOff();
        judge.picture.mayChange();
        if (!obs.isStreaming) judge.obsTurned('Start');
        return obs.startStreaming();
      },
    ],
    'OBS stops streaming'() {
      if (judge.picture.is('OBS')) judge.mayTakeOff();
      if (!obs.stopStreaming()) return false;
      return judge.obsTurned('Stop');
    },
    'the phone goes live': [
      3,
      () => {
        judge.picture.mayChange();
        return phone.goLive();
      },
    ],
    'the phone ends': [
      3,
      () => {
        judge.phoneLeaves();
        return phone.end();
      },
    ],
    'the sources stay away'() {
      if (hiddenObs.running > 0 || !(obs.feed || phone.feed)) return false;
      judge.mayTakeOff();
      if (obs.stopStreaming()) judge.obsTurned('Stop');
      phone.end();
      return judge.stayAway();
    },
  };
}

export function troubles(random: Random, stage: StudioStage, judge: StudioJudge): Events {
  const { hiddenObs, pc, service } = stage;
  const trouble = (begin: () => unknown) => () => {
    judge.mayKeepOff();
    return begin();
  };
  const interruption = (begin: () => unknown) => () => {
    judge.interrupt();
    return begin();
  };
  return {
    'the studio dies': interruption(hiddenObs.die),
    'the studio hangs': interruption(hiddenObs.hang),
    'the studio crashes with a message': interruption(hiddenObs.crash),
    "a stream controller stops the studio's stream"() {
      judge.mayTakeOff();
      // Nobody can tell whether the streamer wants to end the broadcast.
      judge.soFar.wantsToBeSeen = undefined;
      return hiddenObs.stopByHand();
    },
    'the studio can not start': trouble(() => void (hiddenObs.canLaunch = false)),
    'the studio can start': () => (hiddenObs.canLaunch = true),
    'the service has a bad day': trouble(() => (service.mood = random.pick(BAD_DAYS))),
    'the service answers'() {
      if (service.mood !== 'answering') judge.elsewhere.answersAnew();
      service.mood = 'answering';
    },
    'the media process dies': interruption(() => (pc.media ? pc.media.end() : false)),
    "another program takes the ingest's port": trouble(() => (pc.isPortTaken = true)),
    "the ingest's port is free": () => void (pc.isPortTaken = false),
  };
}

export function pcEvents(random: Random, stage: StudioStage, judge: StudioJudge): Events {
  const { pc, service, hiddenObs, clock, phone } = stage;
  return {
    'the app is killed': () => judge.inApp(({ process }) => process.end()),
    'the app starts'() {
      if (judge.app || !service.isOwnerSignedIn) return false;
      service.appStarts();
      return judge.appStarted(startApp(pc, service, hiddenObs));
    },
    'a page loads': () => judge.inApp(({ pageLoaded }) => pageLoaded()),
    'the clock is put back': () => clock.putBack(random.pick([60_000, 3_600_000])),
    'the PC sleeps overnight'() {
      clock.sleep(NIGHT_MS);
      judge.sleptOvernight();
    },
    'the PC sleeps for a while'() {
      judge.interrupt();
      if (phone.feed) judge.phoneLeaves();
      clock.sleep(random.pick([15_000, 120_000]));
    },
  };
}

/** While another account is signed in, the app doesn't learn of these events, so they are impossible then. */
const whileSignedIn = (service: PaperService, events: Events): Events =>
  Object.fromEntries(
    Object.entries(events).map(([name, event]) => {
      const [weight, happen] = typeof event === 'function' ? [1, event] : event;
      return [name, [weight, () => (service.isOwnerSignedIn ? happen() : false)]];
    }),
  );

function change(state: ServiceState, more: object): void {
  state.relayStatus = { ...state.relayStatus, ...more };
}

function share(state: ServiceState, more: object): void {
  change(state, { shared: { ...recordOf(state.relayStatus.shared), ...more } });
}

/**
 * What the streamer does at the PC and on the phone, and with it what may be on air and what has to be. Each act answers
 * false when it is impossible at the moment.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { startApp, type App } from './app.ts';
import { Delay } from './delay.ts';
import type { AccountName } from './paper-account.ts';
import { RELAY_STATUS } from './paper-service.ts';
import type { Origin } from './sources.ts';
import { GRACE_SEC, HANG_MS, phoneUrlOf, type Stage } from './stage.ts';

/** The longest that an ffmpeg may take to end, after both processes have stood still. */
const OFF_AIR_MS = 4000 + 2 * HANG_MS;
/** The longest that the media process may take to hear of a Stop. */
export const HEARD_MS = 2 * HANG_MS;
/**
 * In place of a phone on air the studio is shown at once, which ends a broadcast that OBS began. To a source that is new
 * the switcher goes only after 8 s.
 */
const TAKEOVER_MS = 4000 + HANG_MS;

/** An OBS that is back so soon goes on with its broadcast. */
const OBS_BACK_MS = 20_000;

/** The relay's status once the streamer has ended the broadcast at the service. */
export const STOPPED_BY_SERVICE = {
  enabled: false,
  shared: { reconnectCardEnabled: true, reconnectGraceSec: GRACE_SEC, studioDesired: false, cloudEnabled: false },
};

/** The media process may die before it answers. */
const CRASHED = () => {};

export class Streamer {
  app: App | undefined;
  delay = new Delay();
  /** "open": the broadcast may go on, or end. */
  goLive: 'ordered' | 'open' | 'none' = 'none';
  /** The latest Go Live, and the latest with which a broadcast began. */
  pressedAt = 0;
  beganAt = 0;
  /** When the engine heard of the latest: once the service has answered. The sources may have left by then. */
  heardAt = 0;
  /** Starting OBS is a wish to broadcast, though never the studio's picture. */
  #isObsAsked = false;
  /** A Go Live has taken back the Stop of OBS's own broadcast, and nothing more. */
  #isObsReleased = false;
  #mayEnd = false;
  /** The same since then. */
  #isObsAskedSince = false;
  #followedAt = 0;
  #offAirBy = 0;
  /** No Go Live has come since the last Stop. A broadcast that OBS goes on with by itself hasn't been stopped. */
  isStopped = false;
  stoppedAt = 0;
  #recordedUntil = 0;
  #obsSeenAt = 0;
  #endedForEveryoneAt = -Infinity;
  #hasQuit = false;
  /** The service goes on telling what was asked for there. */
  readonly #delayOnPhone: Record<AccountName, number | 'cut'> = { A: 0, B: 0 };
  /** After a long sleep of the PC. */
  #wokeAt = -Infinity;
  awayUntil = 0;

  constructor(
    private readonly stage: Stage,
    private readonly onStatus: (status: StatusEvent) => void,
  ) {}

  mayShow(origin: Origin): boolean {
    return this.#isAsked(origin, this.delay.mostMs) || steadyNow() <= this.#offAirBy;
  }

  /** Whether viewers may ever see what is recorded now. */
  mayRecord(origin: Origin): boolean {
    return this.#isAsked(origin, 0) || steadyNow() <= this.#recordedUntil;
  }

  /** The streamer has begun a broadcast, and nothing has happened that may end it. */
  get isBroadcastDue(): boolean {
    const isObsNew = this.#isObsReleased || this.stage.obs.startedAt > this.stoppedAt + HEARD_MS;
    const isObsDue = this.goLive === 'none' && this.#isObsAsked && isObsNew;
    return !this.#mayEnd && (this.goLive === 'ordered' || isObsDue);
  }

  #isAsked(origin: Origin, delayMs: number): boolean {
    const isTakeover = origin === 'the studio' && steadyNow() - this.stage.studio.startedAt < TAKEOVER_MS + delayMs;
    return this.goLive !== 'none' || (this.#isObsAsked && origin !== 'the studio') || isTakeover;
  }

  // The app

  openApp(): boolean {
    const { pc, service, studio } = this.stage;
    if (this.app || !service.isOwnerSignedIn) return false;
    service.appStarts();
    const app = startApp(pc, service);
    this.app = app;
    this.#hasQuit = false;
    this.delay = new Delay();
    if (service.account.isDelayAsked) this.delay.change(this.#secOnPhone);
    app.streaming.on('status', (status) => this.#take(status));
    app.process.onEnd(() => {
      this.app = undefined;
      studio.stopStreaming();
    });
    return true;
  }

  /** Go Live is for one run of the app; an OBS that streams on goes on air again with the next one. */
  quitApp(): boolean {
    return this.#inApp((app) => {
      this.#isObsAsked = (this.#isObsAsked || this.goLive !== 'none') && this.stage.obs.isStreaming;
      this.goLive = 'none';
      this.#goOffAir();
      this.#hasQuit = true;
      app.quit();
    });
  }

  pressGoLive(): boolean {
    const { service } = this.stage;
    if (!service.isOwnerSignedIn) return this.#pressForOthers();
    return this.#inApp(({ ask }) => {
      this.#beginAnew();
      // Another press on an OBS that is on air again says nothing new, unless that has gone meanwhile.
      const isSaid = this.#isObsReleased && this.stage.obs.isStreaming;
      if (this.goLive === 'none') this.beganAt = steadyNow();
      this.goLive = this.#isEndUnread || isSaid ? 'open' : 'ordered';
      this.isStopped = false;
      if (service.isOwnerUnheard) this.mayEnd();
      this.#followedAt = this.pressedAt = this.heardAt = steadyNow();
      ask('golive.start', { mode: 'local' }, () => (this.heardAt = steadyNow()));
    });
  }

  /** It is refused, once the app knows who has signed in. */
  #pressForOthers(): boolean {
    if (!this.isBroadcastDue) return false;
    if (!this.stage.service.isAccountKnown) this.goLive = 'open';
    return this.#inApp(({ ask }) => ask('golive.start', {}));
  }

  /** "of the relay": it is turned off with the broadcast. */
  pressStop(where: 'on the page' | 'in the tray' | 'of the relay'): boolean {
    const { state, isGoLiveOrdered } = this.app?.streaming.shadow ?? {};
    const isOffered = state === 'live' || isGoLiveOrdered === true;
    const isForNext = this.#isHandedOver && !this.isAsked;
    if (!isOffered || isForNext) return false;
    return this.#inAnyApp(({ ask }) => {
      this.stopped();
      if (where === 'in the tray') ask('streaming.stopFanOut', undefined);
      else ask('golive.stop', where === 'of the relay' ? { mode: 'cloud' } : {});
    });
  }

  /** Pressed elsewhere: it reaches this PC only for a broadcast that is merged here. */
  endForEveryone(): boolean {
    return this.#inApp(({ process, streaming }) => {
      const { obs, studio } = this.stage;
      const { runsLocalSwitcher, activeStreamPath } = streaming.shadow;
      const isMergedHere = studio.isStreaming || (runsLocalSwitcher && activeStreamPath?.startsWith('/live/') !== true);
      // Merged by the relay, or on air as it is, the broadcast of OBS goes on by itself.
      this.#isObsAsked ||= !isMergedHere && this.goLive !== 'none' && obs.isStreaming;
      this.mayEnd({ byItself: !isMergedHere });
      this.#endedForEveryoneAt = steadyNow();
      process.enter(() => streaming.forceEndDesktopIrl());
    });
  }

  turnPhone(how: 'on' | 'off'): boolean {
    return this.#inApp(({ ask }) => ask(how === 'on' ? 'irl.start' : 'irl.stop', undefined));
  }

  // The delay

  setDelay(sec: number): boolean {
    return this.#inApp(({ ask }) => {
      if (!this.delay.isSetTo(sec)) this.delay.change(sec);
      ask('delay.set', { sec, opts: { jumpCutConfirmed: true } }, () => {}, CRASHED);
    });
  }

  cutDelay(): boolean {
    return this.#inApp(({ ask }) => {
      this.delay.change(0);
      ask('delay.cutNow', undefined, () => {}, CRASHED);
    });
  }

  /** The rest of the broadcast goes on without it. */
  drainDelay(): boolean {
    return this.#inApp(({ ask }) => {
      this.delay.change(undefined, 'drain');
      ask('delay.drain', undefined, () => {}, CRASHED);
    });
  }

  letStopCutDelay(on: boolean): boolean {
    return this.#inApp(({ ask }) => {
      // What the phone has asked for may arrive later, and lets it play out again.
      this.delay.playsOut = !on || this.stage.service.account.isDelayAsked;
      ask('delay.drainOnStop', { on: !on });
    });
  }

  get #secOnPhone(): number {
    const sec = this.#delayOnPhone[this.stage.service.owner];
    return sec === 'cut' ? 0 : sec;
  }

  /** On the phone: the app hears of it from the service. */
  askForDelay(sec: number | 'cut'): void {
    const isCut = sec === 'cut';
    // Asked for once more there, it looks as if nothing had happened.
    const { owner } = this.stage.service;
    const isNews = this.#delayOnPhone[owner] !== sec;
    this.#delayOnPhone[owner] = sec;
    this.stage.service.account.askForDelay(
      isCut ? { cutNow: true } : { intent: { targetSec: sec, jumpCutConfirmed: true } },
    );
    this.delay.change(isNews ? this.#secOnPhone : undefined);
    this.delay.playsOut = true;
  }

  /** It concerns only the broadcasts of that account. */
  askForOthersDelay(sec: number): boolean {
    const { accounts, owner } = this.stage.service;
    if (this.#isHandedOver) return false;
    const other = owner === 'A' ? 'B' : 'A';
    this.#delayOnPhone[other] = sec;
    accounts[other].askForDelay({ intent: { targetSec: sec, jumpCutConfirmed: true } });
    return true;
  }

  // The sources

  startObs(): boolean {
    const { obs } = this.stage;
    if (obs.isStreaming || this.#isHandedOver) return false;
    this.#beginAnew();
    this.#isObsAsked = this.#isObsAskedSince = true;
    if (this.stage.service.isOwnerUnheard) this.mayEnd({ byItself: true });
    obs.startStreaming();
    return true;
  }

  /** The OBS that the app will run publishes, whether or not the phone is there whose picture it composes. */
  beginStudio(): boolean {
    const { studio } = this.stage;
    if (studio.isStreaming) return false;
    return this.#inApp(({ process, streaming }) => {
      process.enter(() => {
        streaming.setStudioActive(true);
        streaming.startHealthPull(phoneUrlOf(this.stage.service.owner));
      });
      studio.startStreaming();
    });
  }

  endStudio(): boolean {
    const { studio } = this.stage;
    if (!studio.isStreaming) return false;
    return this.#inApp(({ process, streaming }) => {
      process.enter(() => {
        streaming.setStudioActive(false);
        streaming.stopHealthPull();
      });
      studio.stopStreaming();
    });
  }

  /** Every source is gone for longer than viewers wait for it. Then the phone is back. */
  stayAway(ms: number): boolean {
    const { obs, phone, studio } = this.stage;
    if (![obs, phone, studio].some(({ feed }) => feed)) return false;
    this.endStudio();
    obs.stopStreaming();
    phone.end();
    this.awayUntil = steadyNow() + ms;
    setTimeout(() => phone.goLive(), ms);
    return true;
  }

  /** A phone that connects just then is what the streamer goes live with. */
  pressAsPhoneConnects(phoneMs: number, goLiveMs: number): boolean {
    if (!this.#isSomebodyThere || this.stage.phone.feed) return false;
    setTimeout(() => this.stage.phone.goLive(), phoneMs);
    setTimeout(() => this.pressGoLive(), goLiveMs);
    return true;
  }

  // The end of a broadcast

  /** Nobody who wakes the PC wants to be on air with it. */
  slept(ms: number): void {
    this.#offAirBy += ms;
    this.#recordedUntil += ms;
    this.#followedAt += ms;
    this.delay.wait();
    // A nap right after a night belongs to it.
    const isStillWaking = steadyNow() - ms - this.#wokeAt <= HANG_MS;
    if (ms <= GRACE_SEC * 1000 && !isStillWaking) return;
    this.#wokeAt = steadyNow();
    const { isStreaming, feed } = this.stage.obs;
    this.stopped();
    // An OBS that has not reached the app yet has not been stopped by anybody.
    this.#isObsAsked = isStreaming && !feed;
    this.#offAirBy = steadyNow() + OFF_AIR_MS;
  }

  get canSleep(): boolean {
    return this.app !== undefined && !this.#hasQuit;
  }

  // Who is signed in on this PC

  /** The app may not have heard of an OBS that was started anew just then. For it, the broadcast is over. */
  mediaProcessDied(): void {
    const isObsNew = steadyNow() - this.stage.obs.startedAt < OBS_BACK_MS;
    if (!this.stage.service.isOwnerSignedIn && this.goLive === 'none' && isObsNew) this.mayEnd({ byItself: true });
  }

  /** Whatever viewers have seen before is of an earlier broadcast. */
  get newFrom(): number {
    return Math.max(this.beganAt, this.stoppedAt, this.goLive === 'none' ? this.stage.obs.startedAt : 0);
  }

  /** Nothing is on air any more, nor on its way there. */
  get isOver(): boolean {
    return !this.isAsked && steadyNow() > this.#offAirBy;
  }

  get isAsked(): boolean {
    return this.app !== undefined && (this.goLive !== 'none' || this.#isObsAsked);
  }

  /** Another account is signed in, and the broadcast before that has ended or is about to. */
  get #isHandedOver(): boolean {
    return !this.stage.service.isOwnerSignedIn && !this.isBroadcastDue;
  }

  /** Nobody can tell whether the broadcast goes on, and another account waits for its end. */
  endForOthers(): void {
    if (!this.isAsked) return;
    this.#inAnyApp(({ ask }) => {
      this.stopped();
      ask('golive.stop', {});
    });
  }

  /** A broadcast keeps the destinations that it has when the sign-in runs out, and no other begins with them. */
  #beginAnew(): void {
    const { isAccountKnown, account } = this.stage.service;
    if (!isAccountKnown && !this.isBroadcastDue) account.forgetDestinations();
  }

  /** From now on all belongs to the account that is signed in. An OBS that goes on sending waits for a Go Live. */
  changeHands(): void {
    const { service, phone, obs } = this.stage;
    service.changeHands(this.app !== undefined);
    phone.changeHands();
    this.endStudio();
    this.isStopped = true;
    this.stoppedAt = steadyNow();
    this.#isObsAsked = obs.isStreaming && !obs.hasArrived;
    this.#isObsReleased = this.#mayEnd = false;
    const isDelayUsed = this.delay.mostMs > 0 || service.account.isDelayAsked;
    this.delay = new Delay();
    if (isDelayUsed) this.delay.change(this.#secOnPhone);
  }

  stopped(): void {
    this.isStopped = true;
    this.delay.broadcastEnds();
    this.#goLiveEnds();
  }

  #goLiveEnds(): void {
    this.stoppedAt = steadyNow();
    this.goLive = 'none';
    this.#isObsAsked = false;
    this.#isObsReleased = false;
    this.#mayEnd = false;
    this.#goOffAir();
  }

  /** There is a good reason to end the broadcast, of which the program may hear late, or which doesn't concern it. */
  mayEnd({ byItself = false, isCardOver = false } = {}): void {
    this.#mayEnd = true;
    // The end of the card doesn't bring back the Stop that Go Live had taken back for OBS.
    const isObsLeft = isCardOver && this.goLive !== 'none' && this.stage.obs.isStreaming;
    // An OBS that still tries to connect has not been stopped by anybody.
    this.#isObsAskedSince = byItself && (this.#isObsAsked || isObsLeft);
    if (this.goLive === 'ordered') this.goLive = 'open';
  }

  /** The program hears of an "End for everyone" a little later, maybe after another Go Live. */
  get isEndExpected(): boolean {
    return this.#mayEnd || steadyNow() - this.#endedForEveryoneAt < HANG_MS;
  }

  /** The service has ended the broadcast, and the program will hear of it after a Go Live that is pressed now. */
  get #isEndUnread(): boolean {
    const { state, answers } = this.stage.service;
    const isEnd = state.relayStatus === STOPPED_BY_SERVICE;
    return isEnd && answers.get(RELAY_STATUS) !== JSON.stringify(STOPPED_BY_SERVICE);
  }

  /** Sees whether the program still follows the order. False when it has lost the delay that was asked for. */
  look(): boolean {
    const { delayTargetSec = 0 } = this.app?.streaming.shadow ?? {};
    const { obs, phone, studio } = this.stage;
    const feeds = [obs, phone, studio].flatMap(({ feed }) => feed ?? []);
    const isOwnerSure = !this.#isHandedOver && !this.stage.service.isOwnerUnheard;
    if (!isOwnerSure || feeds.some(({ hasPicture }) => !hasPicture)) this.delay.wait();
    const isDelayKept = !this.app || this.delay.look(this.stage.service.account.delayReadAt, delayTargetSec);
    // The broadcast of an OBS that comes back later is over, and this PC works for the account that is signed in.
    if (obs.feed || !this.#isObsAsked) this.#obsSeenAt = steadyNow();
    else if (!this.stage.service.isOwnerSignedIn && steadyNow() > this.#obsSeenAt + OBS_BACK_MS) this.mayEnd();
    const isFollowed = this.#isObsReleased || this.app?.streaming.shadow.isGoLiveOrdered !== false;
    if (isFollowed || this.goLive === 'none') this.#followedAt = steadyNow();
    else if (this.#mayEnd && steadyNow() - this.#followedAt > 2 * HANG_MS) {
      // OBS's broadcast goes on by itself, with the delay that it has.
      if (this.#isObsAskedSince && obs.feed) this.#goLiveEnds();
      else this.stopped();
      this.#isObsAsked = this.#isObsAskedSince;
    }
    return isDelayKept;
  }

  #take(status: StatusEvent): void {
    this.onStatus(status);
    if (status.meta.reason === 'obs-released' && this.goLive !== 'none') {
      this.goLive = 'none';
      this.#isObsAsked = this.#isObsAskedSince = this.#isObsReleased = true;
    }
    // The broadcast that OBS began can go on without it, but once it is over only OBS can begin another.
    const isOver = ['donePublish', 'mode-flip-1b-idle', 'studio-ended'].includes(status.meta.reason);
    if (!isOver) return;
    if (this.#isObsAsked) this.#goOffAir();
    this.#isObsAsked &&= this.stage.obs.isStreaming;
  }

  #goOffAir(): void {
    const { delay } = this;
    const playoutMs = delay.playsOut ? delay.mostMs : 0;
    // A Stop that already waits for the delay is not hurried by another one.
    this.#offAirBy = Math.max(this.#offAirBy, steadyNow() + OFF_AIR_MS + playoutMs);
    this.#recordedUntil = steadyNow() + (delay.isSet ? HEARD_MS : OFF_AIR_MS);
  }

  get #isSomebodyThere(): boolean {
    return this.app !== undefined && !this.#hasQuit && steadyNow() - this.#wokeAt > HANG_MS;
  }

  #inApp(act: (app: App) => void): boolean {
    // Nobody can tell for whom something is pressed while the last broadcast ends.
    return !this.#isHandedOver && this.#inAnyApp(act);
  }

  #inAnyApp(act: (app: App) => void): boolean {
    if (!this.app || !this.#isSomebodyThere) return false;
    act(this.app);
    return true;
  }
}

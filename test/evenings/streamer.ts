/**
 * The streamer's acts at the PC and on the phone, and what may and must be on air after them. Each act returns false
 * when it is impossible at the moment.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { startApp, type App } from './app.ts';
import { Delay } from './delay.ts';
import type { AccountName } from './paper-account.ts';
import { RELAY_STATUS } from './paper-service.ts';
import type { Origin } from './sources.ts';
import { GRACE_SEC, HANG_MS, phoneUrlOf, type Stage } from './stage.ts';

/** The longest time from a Stop until the last ffmpeg has ended, even if the main and the media process hang. */
const OFF_AIR_MS = 4000 + 2 * HANG_MS;
/** The longest that the media process may take to hear of a Stop. */
export const HEARD_MS = 2 * HANG_MS;
/**
 * A studio that starts while the phone goes on with OBS's broadcast takes the phone's place, which ends the broadcast.
 * Until then viewers may see the studio for so long.
 */
const TAKEOVER_MS = 4000 + HANG_MS;

/** An OBS that is back within this time goes on with its broadcast. */
const OBS_BACK_MS = 20_000;

/** The relay's status once the streamer has ended the broadcast at the service. */
export const STOPPED_BY_SERVICE = {
  enabled: false,
  shared: { reconnectCardEnabled: true, reconnectGraceSec: GRACE_SEC, studioDesired: false, cloudEnabled: false },
};

/** Accepts that a request fails, because the media process may die before it answers. */
const CRASHED = () => {};

export class Streamer {
  app: App | undefined;
  delay = new Delay();
  /** "open": nobody can tell whether the broadcast goes on or ends. */
  goLive: 'ordered' | 'open' | 'none' = 'none';
  /** When Go Live was last pressed, and when it last began a broadcast. */
  pressedAt = 0;
  beganAt = 0;
  /**
   * When the app answered the latest Go Live. The app asks the service before it answers, and the sources may have left
   * by then.
   */
  heardAt = 0;
  /** Whether the streamer wants the broadcast that OBS begins by itself, which never shows the studio. */
  #isObsAsked = false;
  /** Whether Go Live has only taken back the Stop of OBS's own broadcast. */
  #isObsReleased = false;
  #mayEnd = false;
  /** Whether OBS may stay on air by itself if the broadcast does end. */
  #isObsAskedSince = false;
  #followedAt = 0;
  #offAirBy = 0;
  /**
   * Whether no Go Live has come since the last Stop. If OBS stays on air by itself when a Go Live ends, nobody has
   * stopped the broadcast.
   */
  isStopped = false;
  stoppedAt = 0;
  #recordedUntil = 0;
  /** When OBS was last connected, and when it last sent a picture for a broadcast of its own. */
  #obsSeenAt = 0;
  #obsShownAt = 0;
  #endedForEveryoneAt = -Infinity;
  #hasQuit = false;
  /** The delay that was last set on the phone of each account. The service goes on reporting it. */
  readonly #delayOnPhone: Record<AccountName, number | 'cut'> = { A: 0, B: 0 };
  /** When the PC last woke up from a long sleep. */
  #wokeAt = -Infinity;
  awayUntil = 0;

  constructor(
    private readonly stage: Stage,
    private readonly onStatus: (status: StatusEvent) => void,
  ) {}

  mayShow(origin: Origin): boolean {
    return this.#isAsked(origin, this.delay.mostMs) || steadyNow() <= this.#offAirBy;
  }

  /** Whether viewers may get the picture that this source makes now, if only after the delay. */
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

  /** A Go Live ends with the app, but an OBS that streams on goes on air again with the next run of the app. */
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
      // The last Go Live has already put the stopped OBS on air again, and this Go Live changes nothing.
      const isSaid = this.#isObsReleased && this.stage.obs.isStreaming;
      if (this.goLive === 'none') this.beganAt = steadyNow();
      this.goLive = this.#isEndUnread || isSaid ? 'open' : 'ordered';
      this.isStopped = false;
      if (service.isOwnerUnheard) this.mayEnd();
      this.#followedAt = this.pressedAt = this.heardAt = steadyNow();
      ask('golive.start', { mode: 'local' }, () => (this.heardAt = steadyNow()));
    });
  }

  /** Presses Go Live as another account than the broadcast's owner. The app refuses once it knows who has signed in. */
  #pressForOthers(): boolean {
    if (!this.isBroadcastDue) return false;
    if (!this.stage.service.isAccountKnown) this.goLive = 'open';
    return this.#inApp(({ ask }) => ask('golive.start', {}));
  }

  /** "of the relay": this Stop also turns the relay off. */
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

  /**
   * Presses "End for everyone" on another device. That reaches this PC only for a broadcast whose sources it merges
   * itself.
   */
  endForEveryone(): boolean {
    return this.#inApp(({ process, streaming }) => {
      const { obs, studio } = this.stage;
      const { runsLocalSwitcher, activeStreamPath } = streaming.shadow;
      const isMergedHere = studio.isStreaming || (runsLocalSwitcher && activeStreamPath?.startsWith('/live/') !== true);
      // If the relay merges the sources, or OBS is on air without the switcher, the broadcast of OBS goes on by itself.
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

  /** Lets the delay play out. The rest of the broadcast goes on without a delay. */
  drainDelay(): boolean {
    return this.#inApp(({ ask }) => {
      this.delay.change(undefined, 'drain');
      ask('delay.drain', undefined, () => {}, CRASHED);
    });
  }

  letStopCutDelay(on: boolean): boolean {
    return this.#inApp(({ ask }) => {
      // A delay that was set on the phone may reach the app after this, and turns the playing out on again.
      this.delay.playsOut = !on || this.stage.service.account.isDelayAsked;
      ask('delay.drainOnStop', { on: !on });
    });
  }

  get #secOnPhone(): number {
    const sec = this.#delayOnPhone[this.stage.service.owner];
    return sec === 'cut' ? 0 : sec;
  }

  /** Sets the delay on the phone. The app hears of it from the service. */
  askForDelay(sec: number | 'cut'): void {
    const isCut = sec === 'cut';
    // The same delay, set once more on the phone, looks to the app as if nothing had happened.
    const { owner } = this.stage.service;
    const isNews = this.#delayOnPhone[owner] !== sec;
    this.#delayOnPhone[owner] = sec;
    this.stage.service.account.askForDelay(
      isCut ? { cutNow: true } : { intent: { targetSec: sec, jumpCutConfirmed: true } },
    );
    this.delay.change(isNews ? this.#secOnPhone : undefined);
    this.delay.playsOut = true;
  }

  /** Sets a delay on the other account's phone, which concerns only the broadcasts of that account. */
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

  /** The studio's OBS publishes, whether or not the phone is there whose picture it shows. */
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

  /** Every source is gone for longer than viewers wait. Then the phone is back. */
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

  /**
   * The phone connects at about the same moment as the streamer presses Go Live, in order to be live with the phone.
   */
  pressAsPhoneConnects(phoneMs: number, goLiveMs: number): boolean {
    if (!this.#isSomebodyThere || this.stage.phone.feed) return false;
    setTimeout(() => this.stage.phone.goLive(), phoneMs);
    setTimeout(() => this.pressGoLive(), goLiveMs);
    return true;
  }

  // The end of a broadcast

  /** A long sleep of the PC ends the broadcast: nobody who wakes the PC wants to be on air with it. */
  slept(ms: number): void {
    this.#offAirBy += ms;
    this.#recordedUntil += ms;
    this.#followedAt += ms;
    this.delay.wait();
    // A short sleep right after a long one counts as part of the long one.
    const isStillWaking = steadyNow() - ms - this.#wokeAt <= HANG_MS;
    if (ms <= GRACE_SEC * 1000 && !isStillWaking) return;
    this.#wokeAt = steadyNow();
    const { isStreaming, feed } = this.stage.obs;
    this.stopped();
    // The end of the broadcast doesn't stop an OBS that isn't connected then: it goes on air once it connects.
    this.#isObsAsked = isStreaming && !feed;
    this.#offAirBy = steadyNow() + OFF_AIR_MS;
  }

  get canSleep(): boolean {
    return this.app !== undefined && !this.#hasQuit;
  }

  // Who is signed in on this PC

  /** The app may not have heard yet that OBS has just started again, and then takes the broadcast for ended. */
  mediaProcessDied(): void {
    const isObsNew = steadyNow() - this.stage.obs.startedAt < OBS_BACK_MS;
    if (!this.stage.service.isOwnerSignedIn && this.goLive === 'none' && isObsNew) this.mayEnd({ byItself: true });
  }

  /** Pictures that viewers saw before this time belong to an earlier broadcast. */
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

  /** Another account is signed in, and the owner's broadcast has ended or may be ending. */
  get #isHandedOver(): boolean {
    return !this.stage.service.isOwnerSignedIn && !this.isBroadcastDue;
  }

  /** Stops a broadcast that may or may not be over, because another account waits for its end. */
  endForOthers(): void {
    if (!this.isAsked) return;
    this.#inAnyApp(({ ask }) => {
      this.stopped();
      ask('golive.stop', {});
    });
  }

  /** Until the app knows who is signed in, a new broadcast can't use the destinations that the app has read before. */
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

  /** Notes a good reason to end the broadcast. The app may hear of that reason late, or never. */
  mayEnd({ byItself = false, isCardOver = false } = {}): void {
    this.#mayEnd = true;
    // The Go Live has undone an earlier Stop of OBS, so OBS may stay on air by itself when the card ends the broadcast.
    const isObsLeft = isCardOver && this.goLive !== 'none' && this.stage.obs.isStreaming;
    // If the broadcast ends without a Stop, OBS may still go on air by itself.
    this.#isObsAskedSince = byItself && (this.#isObsAsked || isObsLeft);
    if (this.goLive === 'ordered') this.goLive = 'open';
  }

  /** The app hears of an "End for everyone" a little later, maybe after another Go Live. */
  get isEndExpected(): boolean {
    return this.#mayEnd || steadyNow() - this.#endedForEveryoneAt < HANG_MS;
  }

  /**
   * The app has yet to read that the broadcast was ended at the service. A Go Live that is pressed now may end as well.
   */
  get #isEndUnread(): boolean {
    const { state, answers } = this.stage.service;
    const isEnd = state.relayStatus === STOPPED_BY_SERVICE;
    return isEnd && answers.get(RELAY_STATUS) !== JSON.stringify(STOPPED_BY_SERVICE);
  }

  /** Notes when the app has ended the broadcast for a good reason. Returns false if the app has lost the delay. */
  look(): boolean {
    const { delayTargetSec = 0 } = this.app?.streaming.shadow ?? {};
    const { obs, phone, studio } = this.stage;
    const feeds = [obs, phone, studio].flatMap(({ feed }) => feed ?? []);
    const isOwnerSure = !this.#isHandedOver && !this.stage.service.isOwnerUnheard;
    if (!isOwnerSure || feeds.some(({ hasPicture }) => !hasPicture)) this.delay.wait();
    const isDelayKept = !this.app || this.delay.look(this.stage.service.account.delayReadAt, delayTargetSec);
    // Once OBS has stayed away for longer than `OBS_BACK_MS`, its broadcast is over, and another account may take over.
    // The same holds once viewers have seen the card in place of a connected OBS that sends no picture.
    if (obs.feed || !this.#isObsAsked) this.#obsSeenAt = steadyNow();
    if (obs.feed?.hasPicture || !this.#isObsAsked || this.goLive !== 'none') this.#obsShownAt = steadyNow();
    const isObsGone = steadyNow() > this.#obsSeenAt + OBS_BACK_MS || steadyNow() > this.#obsShownAt + GRACE_SEC * 1000;
    if (!this.stage.service.isOwnerSignedIn && isObsGone) this.mayEnd();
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
    // A broadcast that OBS began can go on without OBS, but once it is over only OBS can begin another.
    const isOver = ['donePublish', 'mode-flip-1b-idle', 'studio-ended'].includes(status.meta.reason);
    if (!isOver) return;
    if (this.#isObsAsked) this.#goOffAir();
    this.#isObsAsked &&= this.stage.obs.isStreaming;
  }

  #goOffAir(): void {
    const { delay } = this;
    const playoutMs = delay.playsOut ? delay.mostMs : 0;
    // Another Stop doesn't hurry a Stop that waits for the delay to play out.
    this.#offAirBy = Math.max(this.#offAirBy, steadyNow() + OFF_AIR_MS + playoutMs);
    this.#recordedUntil = steadyNow() + (delay.isSet ? HEARD_MS : OFF_AIR_MS);
  }

  get #isSomebodyThere(): boolean {
    return this.app !== undefined && !this.#hasQuit && steadyNow() - this.#wokeAt > HANG_MS;
  }

  #inApp(act: (app: App) => void): boolean {
    // While the owner's broadcast ends, nobody can tell for which account a press counts.
    return !this.#isHandedOver && this.#inAnyApp(act);
  }

  #inAnyApp(act: (app: App) => void): boolean {
    if (!this.app || !this.#isSomebodyThere) return false;
    act(this.app);
    return true;
  }
}

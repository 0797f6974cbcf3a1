/**
 * Plays the streamer, and notes what has happened so far. A function returns false if the streamer can't press the button
 * now.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { startApp, type App } from './app.ts';
import type { Delay } from './delay.ts';
import { DelayMemory } from './delay-memory.ts';
import { RELAY_STATUS } from './paper-service.ts';
import { SoFar } from './so-far.ts';
import type { Origin } from './sources.ts';
import { GRACE_SEC, HANG_MS, phoneUrlOf, type Stage } from './stage.ts';

/** How long viewers may still see what has gone off air. Both processes of the app can hang in that time. */
const OFF_AIR_MS = 4000 + 2 * HANG_MS;
/** How long the media process may take to learn of a Stop. */
export const HEARD_MS = 2 * HANG_MS;
/** For this long after its start, the studio may take the place of a phone that is on air, without a Go Live. */
const TAKEOVER_MS = 4000 + HANG_MS;

/**
 * After a break of at most this time, a broadcast of the streamer's OBS must go on. After a longer break, it may also
 * end if another account has signed in.
 */
const OBS_BACK_MS = 20_000;

/** The relay's status after the service has ended the broadcast. */
export const STOPPED_BY_SERVICE = {
  enabled: false,
  shared: { reconnectCardEnabled: true, reconnectGraceSec: GRACE_SEC, studioDesired: false, cloudEnabled: false },
};

const ENDS = ['End for everyone', 'End for everyone, without the switcher'] as const;

const OVERNIGHT = 'the PC sleeps overnight';

/** A request may fail, because the media process can crash before it answers. */
const CRASHED = () => {};

export class Streamer {
  app: App | undefined;
  readonly #delays: DelayMemory;
  readonly soFar: SoFar;
  /** When a Go Live last certainly began a new broadcast. */
  beganAt = 0;
  /** When a Go Live last began a new broadcast, or may have begun one. */
  #perhapsBeganAt = 0;
  goLiveAnsweredAt = 0;
  /** When the app last said that it follows the Go Live. */
  #followedAt = 0;
  #obsConnectedAt = 0;
  #obsPictureAt = 0;
  #openedAt = 0;
  #hasQuit = false;
  #wokeFromLongSleepAt = -Infinity;
  awayUntil = 0;

  constructor(
    private readonly stage: Stage,
    private readonly onStatus: (status: StatusEvent) => void,
  ) {
    this.#delays = new DelayMemory(stage.service);
    this.soFar = new SoFar({
      obs: stage.obs,
      now: steadyNow,
      limits: (what) => ({
        // After a long sleep, viewers no longer get what the delay still held.
        seenMs: OFF_AIR_MS + (this.delay.playsOut && what !== OVERNIGHT ? this.delay.mostMs : 0),
        recordedMs: this.delay.isSet ? HEARD_MS : OFF_AIR_MS,
      }),
      onOff: () => this.delay.broadcastEnds(),
    });
  }

  get delay(): Delay {
    return this.#delays.now;
  }

  maySee(origin: Origin): boolean {
    return this.soFar.maySee(origin) || this.#isTakeover(origin, this.delay.mostMs);
  }

  /** Whether the app may send the picture that a source makes now, or store it for the stream delay. */
  mayRecord(origin: Origin): boolean {
    return this.soFar.mayRecord(origin) || this.#isTakeover(origin, 0);
  }

  #isTakeover(origin: Origin, delayMs: number): boolean {
    return origin === 'the studio' && steadyNow() - this.stage.studio.startedAt < TAKEOVER_MS + delayMs;
  }

  openApp(): boolean {
    const { pc, service, studio } = this.stage;
    if (this.app || !service.isOwnerSignedIn) return false;
    const isPhoneHeard = service.account.delayReadAt !== undefined;
    service.appStarts();
    const app = startApp(pc, service);
    this.app = app;
    // The app doesn't know what it told the streamer before.
    this.#openedAt = this.soFar.askedAt = steadyNow();
    this.#hasQuit = false;
    this.#delays.appOpens(isPhoneHeard);
    app.streaming.on('status', (status) => this.#take(status));
    app.process.onEnd(() => {
      this.app = undefined;
      this.#delays.appCloses();
      studio.stopStreaming();
    });
    return true;
  }

  quitApp(): boolean {
    return this.#inApp((app) => {
      this.soFar.happens('the app quits');
      this.#hasQuit = true;
      app.quit();
    });
  }

  loadPage(): boolean {
    return this.#inAnyApp(({ pageLoaded }) => pageLoaded());
  }

  pressGoLive(): boolean {
    const { service } = this.stage;
    if (!service.isOwnerSignedIn) return this.#pressForOthers();
    return this.#inApp(({ ask }) => {
      this.#beginAnew();
      if (this.soFar.goLive === 'none') this.beganAt = steadyNow();
      if (this.soFar.goLive !== 'ordered') this.#perhapsBeganAt = steadyNow();
      // If the app has ended the broadcast, this Go Live begins another one.
      if (this.soFar.goLive === 'unsure') this.delay.mayBeginAnew();
      this.soFar.happens('Go Live', !this.#isEndUnheard);
      this.#followedAt = this.goLiveAnsweredAt = steadyNow();
      ask('golive.start', { mode: 'local' }, () => (this.goLiveAnsweredAt = steadyNow()));
    });
  }

  /** Presses Go Live while another account is signed in. The app refuses as soon as it knows of the other account. */
  #pressForOthers(): boolean {
    if (!this.soFar.isDue) return false;
    if (!this.stage.service.isAccountKnown) this.soFar.mayHappen('Go Live');
    return this.#inApp(({ ask }) => ask('golive.start', {}));
  }

  /** The Stop `of the relay` also turns the relay off. */
  pressStop(where: 'on the page' | 'in the tray' | 'of the relay'): boolean {
    const { shadow, isGoLiveOrdered = false } = this.app?.streaming ?? {};
    const isOffered = shadow?.state === 'live' || isGoLiveOrdered;
    const isForNext = this.#isHandedOver && !this.isAsked;
    if (!isOffered || isForNext) return false;
    return this.#inAnyApp(({ ask }) => {
      this.soFar.happens('Stop');
      if (where === 'in the tray') ask('streaming.stopFanOut', undefined);
      else ask('golive.stop', where === 'of the relay' ? { mode: 'cloud' } : {});
    });
  }

  /** Presses "End for everyone" on another device. */
  endForEveryone(): boolean {
    return this.#inApp(({ process, streaming }) => {
      const { runsLocalSwitcher, activeStreamPath } = streaming.shadow;
      const isObsSwitched = runsLocalSwitcher && activeStreamPath?.startsWith('/live/') !== true;
      const isSwitched = this.stage.studio.isStreaming || isObsSwitched;
      this.soFar.mayHappen(isSwitched ? 'End for everyone' : 'End for everyone, without the switcher');
      process.enter(() => streaming.forceEndDesktopIrl());
    });
  }

  turnPhone(how: 'on' | 'off'): boolean {
    return this.#inApp(({ ask }) => ask(how === 'on' ? 'irl.start' : 'irl.stop', undefined));
  }

  setDelay(sec: number): boolean {
    return this.#inApp(({ ask }) => {
      if (!this.delay.isSetTo(sec)) this.#delays.change(sec);
      ask('delay.set', { sec, opts: { jumpCutConfirmed: true } }, () => {}, CRASHED);
    });
  }

  cutDelay(): boolean {
    return this.#inApp(({ ask }) => {
      this.#delays.change(0);
      ask('delay.cutNow', undefined, () => {}, CRASHED);
    });
  }

  /** Viewers see the rest of the delay and then the live program, but never what happens while the delay empties. */
  drainDelay(): boolean {
    return this.#inApp(({ ask }) => {
      this.delay.change(undefined, 'drain');
      ask('delay.drain', undefined, () => {}, CRASHED);
    });
  }

  letStopCutDelay(on: boolean): boolean {
    return this.#inApp(({ ask }) => {
      // If the app has already ended the broadcast, the old setting decides how long its delayed part still plays out.
      const mayPlayOut = this.delay.playsOut && this.soFar.goLive === 'unsure';
      // A delay that was set on the phone may still play out after a Stop, whatever the streamer has chosen on this PC.
      this.delay.playsOut = !on || mayPlayOut || this.stage.service.account.isDelayAsked;
      ask('delay.drainOnStop', { on: !on });
    });
  }

  askForDelay(sec: number | 'cut'): void {
    this.#delays.changeOnPhone(sec);
  }

  askForOthersDelay(sec: number): boolean {
    if (this.#isHandedOver) return false;
    this.#delays.changeForOthers(sec);
    return true;
  }

  startObs(): boolean {
    const { obs, pc } = this.stage;
    // While the app's server is closed, OBS only shows "Failed to connect to server", and doesn't try again.
    if (obs.isStreaming || this.#isHandedOver || !pc.ingest) return false;
    this.#beginAnew();
    const isStopHeard = steadyNow() > this.soFar.offAt + HEARD_MS && !this.#isEndUnheard;
    // The app may take the stream for one that was stopped.
    this.soFar.happens('Start Streaming in OBS', obs.isKnownAsNew && isStopHeard);
    // Otherwise the app may take the Stop for the end of this stream.
    if (!isStopHeard) this.soFar.wantsToBeSeen = undefined;
    obs.startStreaming();
    return true;
  }

  /**
   * Ends the broadcast in OBS. `signIn` signs another account in, which then starts its own stream in OBS, while viewers
   * of the first account still see the card.
   */
  takeTurns(signIn: () => boolean, signInMs: number, startMs: number): boolean {
    const { obs, phone, studio, service } = this.stage;
    // After the phone has been live, the app may wait for it as long as viewers see the card.
    const isPhoneAwaited = steadyNow() - phone.seenAt < GRACE_SEC * 1000;
    const isOther = isPhoneAwaited || studio.isStreaming || this.soFar.goLive !== 'none';
    if (isOther || !obs.feed || !service.isOwnerSignedIn || !this.#isSomebodyThere) return false;
    this.stopObs();
    this.awayUntil = steadyNow() + signInMs + startMs + 1;
    // A Go Live may have been on its way.
    const isFree = () => this.app !== undefined && this.soFar.goLive === 'none' && !phone.feed;
    setTimeout(() => isFree() && signIn(), signInMs);
    setTimeout(() => {
      // This PC stays with its account while a delay plays out, and until the app learns who is signed in.
      const isKept = this.app?.streaming.shadow.phase === 'playing out' || !service.isAccountKnown;
      if (!isFree() || isKept) return;
      if (!service.isOwnerSignedIn) this.changeHands();
      this.startObs();
    }, signInMs + startMs);
    return true;
  }

  stopObs(): boolean {
    const wasStreaming = this.stage.obs.stopStreaming();
    if (wasStreaming) this.soFar.happens('Stop Streaming in OBS');
    return wasStreaming;
  }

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

  /** Ends all sources. After `ms` milliseconds, only the phone sends again. */
  stayAway(ms: number): boolean {
    const { obs, phone, studio } = this.stage;
    if (![obs, phone, studio].some(({ feed }) => feed)) return false;
    this.endStudio();
    this.stopObs();
    phone.end();
    this.awayUntil = steadyNow() + ms;
    setTimeout(() => phone.goLive(), ms);
    return true;
  }

  pressGoLiveTwice(pauseMs: number): boolean {
    setTimeout(() => this.pressGoLive(), pauseMs);
    return this.pressGoLive();
  }

  pressAsPhoneConnects(phoneMs: number, goLiveMs: number): boolean {
    if (!this.#isSomebodyThere || this.stage.phone.feed) return false;
    setTimeout(() => this.stage.phone.goLive(), phoneMs);
    setTimeout(() => this.pressGoLive(), goLiveMs);
    return true;
  }

  slept(ms: number): void {
    // Right after a long sleep, the app may not have noticed that one yet, so another sleep counts as a part of it.
    const isStillWaking = steadyNow() - ms - this.#wokeFromLongSleepAt <= HANG_MS;
    const isNight = ms > GRACE_SEC * 1000;
    const isLong = isNight || isStillWaking;
    this.soFar.sleeps(ms, isLong ? steadyNow() + OFF_AIR_MS : Infinity);
    this.#followedAt += ms;
    this.delay.allowMoreTime();
    if (isNight) this.#wokeFromLongSleepAt = steadyNow();
    if (!isLong) return;
    this.soFar.happens(OVERNIGHT);
  }

  get canSleep(): boolean {
    // Right after its start, the app has yet to read how long it was closed.
    return this.app !== undefined && steadyNow() > this.#openedAt && !this.#hasQuit;
  }

  /** The app may not know of a broadcast that the streamer's OBS has only just begun. */
  mediaProcessDied(): void {
    const isObsNew = steadyNow() - this.stage.obs.startedAt < OBS_BACK_MS;
    if (this.soFar.goLive === 'none' && isObsNew) this.#mayLeavePc();
  }

  /** After a break, this PC may work for the account that has signed in meanwhile. */
  #mayLeavePc(): void {
    if (!this.stage.service.isOwnerSignedIn) this.soFar.mayHappen('OBS is gone, and another account is signed in');
  }

  /** A picture that viewers get after this time counts as a part of the latest broadcast. */
  get newFrom(): number {
    return Math.max(
      this.#perhapsBeganAt,
      this.soFar.offAt + HEARD_MS,
      this.soFar.goLive === 'none' ? this.stage.obs.startedAt : 0,
    );
  }

  /** Whether no broadcast is on air or about to begin. */
  get isOver(): boolean {
    return !this.isAsked && !this.soFar.hasRest;
  }

  get isAsked(): boolean {
    return this.app !== undefined && !this.soFar.isOff;
  }

  /**
   * Whether this PC may begin to work for another account: that account has signed in, and the previous account's
   * broadcast is over or may end.
   */
  get #isHandedOver(): boolean {
    return !this.stage.service.isOwnerSignedIn && !this.soFar.isDue;
  }

  /** Another account has signed in, and the app works for that account only after the broadcast. */
  endForOthers(): void {
    if (!this.isAsked || steadyNow() < this.awayUntil) return;
    this.#inAnyApp(({ ask }) => {
      this.soFar.happens('Stop');
      ask('golive.stop', {});
    });
  }

  /** While the app isn't sure who is signed in, it must read the list of platforms again for a new broadcast. */
  #beginAnew(): void {
    const { isAccountKnown, account } = this.stage.service;
    if (!isAccountKnown && !this.soFar.isDue) account.forgetDestinations();
  }

  /** This PC now works for the account that is signed in. */
  changeHands(): void {
    const { service, phone } = this.stage;
    const wasOwnerUnheard = service.isOwnerUnheard;
    this.#delays.ownerLeaves();
    // While the app quits, this PC stays with the previous account.
    service.changeHands(this.app !== undefined && !this.#hasQuit);
    phone.changeHands();
    this.endStudio();
    this.soFar.happens('another account takes over');
    this.#delays.ownerComes(!wasOwnerUnheard && !service.isOwnerUnheard);
  }

  /**
   * Whether the app may still have to learn that the broadcast was ended elsewhere, or that this PC has a new owner. It
   * may then also end a broadcast that has begun since.
   */
  get #isEndUnheard(): boolean {
    const { account, answers, isOwnerUnheard, lagMs } = this.stage.service;
    // The service may report the end even after the relay has been set again.
    const isEnd = account.hadSince(STOPPED_BY_SERVICE, performance.now() - lagMs);
    const isUnread = isEnd && answers.get(RELAY_STATUS) !== JSON.stringify(STOPPED_BY_SERVICE);
    const endedAt = Math.max(...ENDS.map((what) => this.soFar.lastAt(what)));
    return isOwnerUnheard || isUnread || steadyNow() - endedAt < HANG_MS;
  }

  /** Returns whether the app uses the delay that the streamer has set. */
  look(): boolean {
    this.#followObs();
    this.#followGoLive();
    const { obs, phone, studio, service } = this.stage;
    const isOwnerSure = !this.#isHandedOver && !service.isOwnerUnheard;
    const isGap = [obs, phone, studio].some(({ feed }) => feed?.hasPicture === false);
    if (!isOwnerSure || isGap) this.delay.allowMoreTime();
    const { delayTargetSec = 0 } = this.app?.streaming.shadow ?? {};
    return !this.app || this.delay.look(service.account.delayReadAt, delayTargetSec);
  }

  /**
   * If the streamer's OBS has been gone or without a picture for too long, the app may end the broadcast of an account
   * that is no longer signed in.
   */
  #followObs(): void {
    const { obs, pc, service } = this.stage;
    const { isObsAllowed, goLive } = this.soFar;
    // Without the card, the broadcast ends as soon as OBS sends no picture.
    const isCardOff = service.answers.get(RELAY_STATUS)?.includes('"reconnectCardEnabled":false') === true;
    const cardMs = isCardOff && obs.feed ? 0 : GRACE_SEC * 1000;
    if (obs.feed || !isObsAllowed) this.#obsConnectedAt = steadyNow();
    if (obs.feed?.hasPicture || !isObsAllowed || goLive !== 'none') this.#obsPictureAt = steadyNow();
    const isRest = this.app?.streaming.shadow.delayDraining === true;
    const isSeen = !isRest && [...pc.ffmpegs].some(({ isPull }) => !isPull);
    const isObsGone =
      steadyNow() > this.#obsConnectedAt + OBS_BACK_MS ||
      steadyNow() > this.#obsPictureAt + cardMs ||
      (isObsAllowed && goLive === 'none' && !obs.isStreaming && !isSeen);
    if (isObsGone) this.#mayLeavePc();
  }

  /** After something that can end the Go Live, the app tells whether it has. */
  #followGoLive(): void {
    const isFollowed = this.app?.streaming.isGoLiveOrdered !== false || this.soFar.goLive !== 'unsure';
    if (isFollowed) this.#followedAt = steadyNow();
    else if (steadyNow() - this.#followedAt > 2 * HANG_MS) this.soFar.happens('the Go Live is dropped');
  }

  #take(status: StatusEvent): void {
    this.onStatus(status);
    this.soFar.hear(status, !this.#isEndUnheard);
  }

  get #isSomebodyThere(): boolean {
    return this.app !== undefined && !this.#hasQuit && steadyNow() - this.#wokeFromLongSleepAt > HANG_MS;
  }

  #inApp(act: (app: App) => void): boolean {
    // While the previous account's broadcast ends, nobody can tell for which account a press of a button counts.
    return !this.#isHandedOver && this.#inAnyApp(act);
  }

  #inAnyApp(act: (app: App) => void): boolean {
    if (!this.app || !this.#isSomebodyThere) return false;
    act(this.app);
    return true;
  }
}

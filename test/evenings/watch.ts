/**
 * Checks what viewers see during a simulated evening: nothing that the streamer hasn't asked for, no broken picture,
 * and no gap that is longer than the app needs.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { DEFAULT_RECONNECT_GRACE_SEC } from '#shared/irl/cards/connection-card.ts';
import { listOf, recordOf } from '#shared/outside-data.ts';
import { RELAY_STATUS } from './paper-service.ts';
import { FRAME_MS, type Encoder, type Feed, type Picture } from './sources.ts';
import { GRACE_SEC, PLATFORMS, RELAYS, type Stage } from './stage.ts';
import { HEARD_MS, type Streamer } from './streamer.ts';
import { Viewers } from './viewers.ts';

/** How long the app may take until a source that sends without a break is on air, in ms. */
const SHOWN_AFTER_MS = 25_000;
/** The longest time between two tries of the app to reach a platform or to read the list of platforms, in ms. */
export const RETRY_MS = 65_000;

/**
 * How much later than usual viewers may see a source, in ms, if a relay accepts the connection but takes no data. The
 * app tries such a relay twice.
 */
const RELAY_MS = 10_000;
/**
 * How much later than usual viewers may see a source, in ms, if neither relay takes data. The app tries each relay for
 * 16 s before it sends to the platforms itself.
 */
const BOTH_RELAYS_MS = 33_000 - SHOWN_AFTER_MS;

const DESTINATIONS = '/api/streaming/destinations';
/** How long the app waits for a lost source before it shows a source of another size, in ms. */
const OTHER_SIZE_MS = 30_000;

const PULL_BACK_MS = 10_000;
/** How long the program may keep the picture size of a source after the source has stopped sending, in ms. */
const SIZE_MS = 2 * GRACE_SEC * 1000;
/** How long the app may take to end the broadcast after viewers have seen the card for its full time, in ms. */
const CARD_MS = 10_000;
/** How long the app may take after a Stop to send viewers everything that the stream delay still holds, in ms. */
const DRAINED_MS = 60_000;

const isShownNow = ({ latestLive }: Viewers) => latestLive !== undefined && steadyNow() - latestLive.at <= 2 * FRAME_MS;

/** A source that the app could show to viewers now, and the time since which the app could show it. */
interface Showable {
  readonly feed: Feed;
  readonly since: number;
}

export class Watch {
  readonly #platforms: readonly Viewers[];
  readonly #relays: readonly Viewers[];
  readonly #wrongs: string[] = [];
  /** For each platform, the time until which it is no fault if the app sends nothing to the platform. */
  readonly #excusedUntil = new Map<string, number>();
  #showableNames = '';
  #showableNamesSince = 0;
  #undrainedAt = 0;
  #mediaPid = 0;
  #pullEndedAt = 0;
  /** When the app last had a source that it could show, whether viewers saw the source or not. */
  #showableAt = 0;
  #sourceConnectedAt = 0;
  /**
   * Whether the app had read from the service how long viewers should see the card, before all sources stopped sending.
   * If not, the app shows the card for its default time.
   */
  #wasGraceKnown = false;
  #isSeenSinceGoLive = false;
  /**
   * Whether a relay still sent the broadcast to the platforms when the app lost the account's sign-in. This PC must
   * then not send the broadcast to the platforms itself.
   */
  #isLeftToRelay = false;
  /** Since when all sources have been sending without a break. The time begins anew when a source comes or goes. */
  #steadySince = 0;
  #steadyFeeds = '';

  constructor(
    private readonly stage: Stage,
    private readonly streamer: Streamer,
  ) {
    const watch = (host: string) =>
      new Viewers(host, stage.serverOf(host), stage.encoders, (encoder, picture, flaw, account) => {
        const { origin } = encoder;
        const { owner } = stage.service;
        if (account !== owner)
          this.#wrongs.push(`${host} shows ${origin} to the viewers of ${account}, not of ${owner}`);
        if (origin === 'the phone' && encoder.account !== owner)
          this.#wrongs.push(`${host} shows the phone of ${encoder.account} in the broadcast of ${owner}`);
        if (flaw) this.#wrongs.push(`${host} gets ${flaw}`);
        if (!streamer.mayShow(origin)) this.#wrongs.push(`${origin} is on air unasked at ${host}`);
        if (!picture || origin === 'the card') return;
        if (this.#isLeftToRelay && PLATFORMS.some((name) => name === host) && stage.service.mood === 'signed out')
          this.#wrongs.push(`${host} gets from this PC what only a relay may send on`);
        if (this.#movesAfterStop(host, picture))
          this.#wrongs.push(`${host} gets from this PC the rest of a broadcast that a relay carried`);
        const lateMs = steadyNow() - picture.recordedAt;
        const when = `${host} shows ${origin} ${lateMs} ms late`;
        if (!picture.isForViewers) this.#wrongs.push(`${when}, though nobody had asked for it then`);
        if (lateMs < this.#leastMs(encoder, picture)) this.#wrongs.push(`${when} in spite of the delay`);
      });
    this.#platforms = PLATFORMS.map(watch);
    this.#relays = RELAYS.map(watch);
  }

  /** Whether all viewers see one of the streamer's sources at the moment. */
  get isLit(): boolean {
    const turnedOn = this.#platforms.filter(({ name }) => this.stage.platforms.isOn(name));
    return (turnedOn.length > 0 && turnedOn.every(isShownNow)) || this.#relays.some(isShownNow);
  }

  /**
   * Whether the latest broadcast has already reached viewers, and nothing has happened that could end the broadcast.
   */
  get hasBegun(): boolean {
    const litAt = Math.max(...[...this.#platforms, ...this.#relays].map(({ latestLive }) => latestLive?.at ?? 0));
    return this.streamer.isBroadcastDue && litAt > this.streamer.newFrom;
  }

  /**
   * From now on, the app has its usual time plus `ms` milliseconds until the platform `host` must show a picture. If
   * `host` isn't the name of a platform, this applies to all platforms.
   */
  excuse(ms: number, host = ''): void {
    const excused = PLATFORMS.some((name) => name === host) ? [host] : PLATFORMS;
    for (const name of excused) {
      this.#excusedUntil.set(name, Math.max(this.#excusedUntil.get(name) ?? 0, steadyNow() + ms));
    }
  }

  /**
   * Notes that the PC has slept. The app then gets more time to reach the platforms and to send viewers what the stream
   * delay still holds.
   */
  wake(): void {
    // Notes which sources are connected at the end of the sleep, because they can disconnect as soon as the PC is
    // awake.
    this.#followAbsence();
    this.excuse(RETRY_MS);
    this.#undrainedAt = steadyNow();
  }

  /** Returns a description of the first rule that the app has broken, or undefined. */
  check(): string | undefined {
    if (this.#wrongs[0]) return this.#wrongs[0];
    const { stage, streamer } = this;
    if (!streamer.look()) return 'the program has another delay than it was told';
    if (streamer.app?.streaming.shadow.delayDraining !== true) this.#undrainedAt = steadyNow();
    if (steadyNow() - this.#undrainedAt > DRAINED_MS) return 'the delay never finishes playing out';
    const feeds = this.#feeds.map((feed) => feed?.steadySince).join();
    if (feeds !== this.#steadyFeeds) this.#steadySince = steadyNow();
    this.#steadyFeeds = feeds;
    const { pid = 0 } = stage.pc.media ?? {};
    if (pid !== this.#mediaPid) {
      // The media process has just started or ended. Viewers may see nothing for a while. If the process has ended, a
      // stream delay that the streamer was just setting may get lost.
      if (this.#mediaPid !== 0) streamer.delay.mayBeLost();
      streamer.mediaProcessDied();
      this.excuse(0);
      this.#isSeenSinceGoLive = false;
    }
    this.#mediaPid = pid;
    this.#followAbsence();
    this.#followSignIn();
    const isObsHeld = Boolean(streamer.app?.streaming.shadow.obsHeldBecause);
    const isObsAlone = streamer.isBroadcastDue && !isObsHeld && !stage.phone.feed && !stage.studio.isStreaming;
    if (!stage.ffmpeg.canLaunch) this.excuse(RETRY_MS);
    else if (!streamer.app || (streamer.goLive !== 'ordered' && !isObsAlone)) this.excuse(0);
    else if (!this.#canReadDestinations()) this.excuse(RETRY_MS);
    const { platforms, service } = stage;
    const shown = this.#platforms.filter(isShownNow).map(({ name }) => name);
    const unwanted = platforms.check(shown, service.mood === 'answering' && streamer.isBroadcastDue);
    if (unwanted) return unwanted;
    const isAnyOn = PLATFORMS.some((name) => platforms.isOn(name));
    if (!isAnyOn) streamer.mayEnd({ byItself: true });
    const showable = this.#showable();
    const now = steadyNow();
    for (const { name, server, latestLive } of this.#platforms) {
      // Whether the connection to this platform or to a relay is too slow for the broadcast. It is then no fault if the
      // platform gets no picture, however long that lasts.
      const isNarrow = [name, ...RELAYS].some((host) => stage.serverOf(host).linePace < 1);
      if (!stage.isReachable(name) || server.isStuck || isNarrow) this.excuse(0, name);
      if (!this.#canReadKey(name)) this.excuse(RETRY_MS, name);
      if (!platforms.isOn(name)) this.excuse(isAnyOn ? 0 : RETRY_MS, name);
      const litAt = Math.max(...[{ latestLive }, ...this.#relays].map((viewers) => viewers.latestLive?.at ?? 0));
      const brightUntil = Math.max(litAt, this.#excusedUntil.get(name) ?? 0);
      const missed = showable.find(({ feed, since }) => now - Math.max(brightUntil, since) > this.#patienceWith(feed));
      if (missed) return `${name} shows nothing, though ${missed.feed.encoder.origin} sends pictures`;
    }
    return undefined;
  }

  #followSignIn(): void {
    const { service, isReachable, serverOf } = this.stage;
    const litAt = (viewers: readonly Viewers[]) => Math.max(0, ...viewers.map(({ latestLive }) => latestLive?.at ?? 0));
    // Whether the app's settings say that a relay is on. Earlier pictures from a relay don't prove that, because the
    // relay may have been turned off since.
    const { enabled = false, hostname } = this.streamer.app?.streaming.shadow.cloudRelay ?? {};
    const isRelayOn = enabled && hostname !== undefined;
    if (!this.streamer.isBroadcastDue) this.#isLeftToRelay = false;
    else if (service.mood !== 'signed out')
      this.#isLeftToRelay = isRelayOn && litAt(this.#relays) > litAt(this.#platforms);
    const hasTrouble = RELAYS.some((name) => !isReachable(name) || serverOf(name).isStuck);
    if (this.#isLeftToRelay && service.mood === 'signed out' && hasTrouble) this.excuse(RETRY_MS);
  }

  /**
   * Returns whether this PC itself sends the rest of a stopped broadcast to a platform that got the broadcast from a
   * relay before. That would be a fault.
   */
  #movesAfterStop(host: string, { recordedAt }: Picture): boolean {
    const { isStopped, stoppedAt } = this.streamer;
    if (!isStopped || recordedAt > stoppedAt || !PLATFORMS.some((name) => name === host)) return false;
    const litFor = (viewers: readonly Viewers[]) => Math.max(...viewers.map(({ latestLive }) => latestLive?.at ?? 0));
    return litFor(this.#relays) > Math.max(stoppedAt, litFor(this.#platforms));
  }

  /**
   * Checks how long all sources have been gone. When the card has been shown long enough, the broadcast is over, and a
   * source that comes back needs another Go Live.
   */
  #followAbsence(): void {
    const { streamer, stage } = this;
    const { goLivePressedAt, goLiveAnsweredAt } = streamer;
    const litAt = Math.max(...[...this.#platforms, ...this.#relays].map(({ latestLive }) => latestLive?.at ?? 0));
    // The phone's picture reaches the PC only through an ffmpeg.
    const isPhonePulled = stage.ffmpeg.canLaunch || [...stage.pc.ffmpegs].some(({ isPull }) => isPull);
    if (!isPhonePulled) this.#pullEndedAt = steadyNow();
    const isSending = (feed: Feed | undefined) =>
      feed?.hasPicture === true && (feed !== stage.phone.feed || isPhonePulled);
    const isGraceKnown = this.#isGraceKnown;
    if (Object.values(this.#needed()).flat().some(isSending)) {
      this.#showableAt = steadyNow();
      this.#wasGraceKnown = isGraceKnown;
    }
    // Whether this PC merges the sources into one program. If a relay does so, the app can't know how long all sources
    // have been gone, so the test doesn't count that time.
    const isMergedHere = stage.studio.isStreaming || streamer.app?.streaming.shadow.runsLocalSwitcher === true;
    if (this.#feeds.some((feed) => feed) || !isMergedHere) this.#sourceConnectedAt = steadyNow();
    // Notes when the streamer's OBS last began to stream, in case OBS has connected and left since the last check.
    const { hasArrived, startedAt } = this.stage.obs;
    if (hasArrived) this.#sourceConnectedAt = Math.max(this.#sourceConnectedAt, startedAt);
    // Right after a Stop, viewers still see the stopped broadcast, so the test ignores that time.
    const newFrom = Math.max(goLiveAnsweredAt, streamer.stoppedAt + HEARD_MS);
    if (this.#sourceConnectedAt === steadyNow() || goLiveAnsweredAt >= this.#sourceConnectedAt)
      this.#isSeenSinceGoLive = litAt > newFrom;
    const goneMs = (since: number, orderedAt: number) => steadyNow() - Math.max(since, orderedAt);
    if (streamer.goLive === 'none' || goneMs(this.#showableAt, goLivePressedAt) < GRACE_SEC * 1000 - CARD_MS) return;
    streamer.mayEnd({ byItself: true, isCardOver: true });
    const graceSec = isGraceKnown && this.#wasGraceKnown ? GRACE_SEC : DEFAULT_RECONNECT_GRACE_SEC;
    const cardMs = graceSec * 1000 + CARD_MS;
    if (this.#isSeenSinceGoLive && goneMs(this.#sourceConnectedAt, goLiveAnsweredAt) > cardMs + streamer.delay.mostMs)
      streamer.stopped();
  }

  /**
   * Whether the app has read from the service how many seconds viewers see the card before the broadcast ends. Without
   * this number, the app uses a default.
   */
  get #isGraceKnown(): boolean {
    return this.stage.service.answers.get(RELAY_STATUS)?.includes('reconnectGraceSec') === true;
  }

  /**
   * Notes that the app has ended the broadcast of the hidden OBS without a Stop. That is a fault if the app still had a
   * source to show.
   */
  endedByItself(): void {
    if (this.streamer.goLive !== 'ordered' || this.streamer.isEndExpected) return;
    const isPullThere = this.stage.ffmpeg.canLaunch && steadyNow() - this.#pullEndedAt > PULL_BACK_MS;
    const missed = isPullThere && this.#showable().find(({ since }) => steadyNow() - since > SHOWN_AFTER_MS);
    if (missed) this.#wrongs.push(`the broadcast ends, though ${missed.feed.encoder.origin} sends pictures`);
    this.streamer.mayEnd({ byItself: true });
  }

  /**
   * Returns the shortest delay with which a picture may reach viewers, in ms. After a source has left, its last
   * pictures may come without a delay.
   */
  #leastMs(encoder: Encoder, { recordedAt }: Picture): number {
    const isSourceThere = this.#feeds.some((feed) => feed?.encoder === encoder);
    if (!isSourceThere || !this.streamer.isBroadcastDue) return 0;
    return this.streamer.delay.leastMs(recordedAt, this.#steadySince);
  }

  get #feeds(): readonly (Feed | undefined)[] {
    const { obs, phone, studio } = this.stage;
    return [obs.feed, phone.feed, studio.feed];
  }

  /**
   * Notes that this PC no longer gets the phone's picture, although the phone still sends it. The app may then end the
   * broadcast, as if the phone had stopped.
   */
  pullEnds(): void {
    this.#pullEndedAt = this.#steadySince = steadyNow();
    this.streamer.delay.programEnds();
  }

  /** Whether the app can read the list of platforms from the service now, or has already read it. */
  #canReadDestinations(): boolean {
    const { mood, answers } = this.stage.service;
    const keys = PLATFORMS.map((id) => `${DESTINATIONS}/${id}/key`);
    return mood === 'answering' || [DESTINATIONS, ...keys].every((path) => answers.has(path));
  }

  /** Whether the app can know that a platform is turned on, and the stream key that the platform accepts now. */
  #canReadKey(host: string): boolean {
    const { service, keyFor } = this.stage;
    const known = service.answers.get(`${DESTINATIONS}/${host}/key`);
    const isEntered = service.state.destinations.some(({ key }) => key?.streamKey === keyFor(host));
    if (!isEntered || service.mood === 'answering') return isEntered;
    const list = listOf(recordOf(JSON.parse(service.answers.get(DESTINATIONS) ?? '{}')).destinations).map(recordOf);
    const isKnownOff = list.some(({ id, isEnabled }) => id === host && isEnabled !== true);
    return !isKnownOff && (!known || known.includes(keyFor(host)));
  }

  #showable(): Showable[] {
    const needed = this.#needed();
    const names = Object.keys(needed).join();
    if (names !== this.#showableNames) this.#showableNamesSince = steadyNow();
    this.#showableNames = names;
    return Object.values(needed).flatMap((feeds) => {
      const sending = feeds.flatMap((feed) => (feed?.hasPicture ? [feed] : []));
      const [feed] = sending;
      const since = Math.max(this.#showableNamesSince, ...sending.map(({ steadySince }) => steadySince));
      return feed && sending.length === feeds.length ? [{ feed, since }] : [];
    });
  }

  /**
   * Returns the streams that the app needs for each source that it may show now. A stream is undefined if its source
   * isn't connected.
   */
  #needed(): Readonly<Record<string, readonly (Feed | undefined)[]>> {
    const { obs, phone, studio, service, isReachable, serverOf } = this.stage;
    const { irlWanted: isPhoneWanted, activeStreamPath = null } = this.streamer.app?.streaming.shadow ?? {};
    const relay = recordOf(JSON.parse(service.answers.get(RELAY_STATUS) ?? '{}'));
    const isPodMissing = relay.pod === true && !(relay.hostname && isReachable('pod') && !serverOf('pod').isStuck);
    if (isPodMissing) return {};
    const needed = { OBS: [obs.feed] };
    // If the picture of the streamer's OBS is on air without the switcher, viewers can see no other source.
    if (activeStreamPath?.startsWith('/live/')) return needed;
    // Whether the phone has been live while both the hidden OBS and the broadcast were running. The hidden OBS may then
    // show the phone's picture.
    const isPhoneComposed = phone.seenAt > Math.max(studio.startedAt, this.streamer.beganAt);
    if (studio.isStreaming) return { ...needed, studio: isPhoneComposed ? [studio.feed, phone.feed] : [studio.feed] };
    return relay.enabled !== true && isPhoneWanted ? { ...needed, phone: [phone.feed] } : needed;
  }

  /**
   * Returns how long viewers may have to wait for a source, in ms. They wait longer if the source's picture has another
   * size than the program.
   */
  #patienceWith({ encoder: { size, picturesPerGroup } }: Feed): number {
    const shown = [...this.#platforms, ...this.#relays].flatMap(({ latestLive }) => latestLive ?? []);
    const delayMs = this.streamer.delay.mostMs;
    // Finds all sources that have sent a picture lately. The program may have the size of any of these sources, because
    // the app sets the size before viewers see the first picture.
    const sent = this.stage.encoders.usedSince(steadyNow() - SIZE_MS - delayMs);
    const isOther = [...shown.map(({ encoder }) => encoder), ...sent].some((other) => other.size.width !== size.width);
    const { serverOf, ffmpeg } = this.stage;
    const stuck = RELAYS.filter((name) => serverOf(name).isStuck);
    const areBothStuck = stuck.includes('relay-a') && stuck.includes('relay-b');
    // Each ffmpeg needs time to start, and then waits for a key frame.
    const bothMs = BOTH_RELAYS_MS + 3 * (ffmpeg.takesMs + picturesPerGroup * FRAME_MS);
    const relayMs = areBothStuck ? bothMs : stuck.length > 0 ? RELAY_MS : 0;
    return SHOWN_AFTER_MS + delayMs + (isOther ? OTHER_SIZE_MS : 0) + relayMs;
  }
}

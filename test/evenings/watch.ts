/** Checks what viewers see all evening: nothing unasked, no broken picture, and no gap longer than the app may take. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { DEFAULT_RECONNECT_GRACE_SEC } from '#shared/irl/cards/connection-card.ts';
import { recordOf } from '#shared/outside-data.ts';
import { RELAY_STATUS } from './paper-service.ts';
import { FRAME_MS, type Encoder, type Feed, type Picture } from './sources.ts';
import { GRACE_SEC, PLATFORMS, RELAYS, type Stage } from './stage.ts';
import { HEARD_MS, type Streamer } from './streamer.ts';
import { Viewers } from './viewers.ts';

/** Time until a source that sends steadily is on air. */
const SHOWN_AFTER_MS = 25_000;
/**
 * The longest pause between two tries to read the destinations or to reach a platform, with the time of the try itself.
 */
export const RETRY_MS = 65_000;

/** Extra time when one relay takes no data: that relay still accepts connections, so the app tries it a second time. */
const RELAY_MS = 10_000;
/**
 * Extra time when neither relay takes data: the app tries each for 16 s before this PC sends to the platforms itself.
 */
const BOTH_RELAYS_MS = 33_000 - SHOWN_AFTER_MS;

const PULL_BACK_MS = 10_000;
/** Time in which sources of another size may still have to wait for a source that has sent its last picture. */
const SIZE_MS = 2 * GRACE_SEC * 1000;
/** Extra time until the app has noticed that a source is gone, and has ended the card. */
const CARD_MS = 10_000;
/** Time for the longest delay to play out and for the broadcast to end. */
const DRAINED_MS = 60_000;

/** A source that the program can show, and since when. */
interface Showable {
  readonly feed: Feed;
  readonly since: number;
}

export class Watch {
  readonly #platforms: readonly Viewers[];
  readonly #relays: readonly Viewers[];
  readonly #wrongs: string[] = [];
  /** For each platform, the time until which it may have a good reason to show nothing. */
  readonly #excusedUntil = new Map<string, number>();
  /** The names of the sources that the program can show, and since when they have been the same. */
  #names = '';
  #neededSince = 0;
  #undrainedAt = 0;
  #mediaPid = 0;
  #pullEndedAt = 0;
  /** When the program could last show a source, and when any source was last there. */
  #showableAt = 0;
  #sourceAt = 0;
  /**
   * Whether the app knew, while a source was there, how long to show the card. If it learns that only during the card,
   * the default counts.
   */
  #wasGraceKnown = false;
  /** Whether viewers have seen a source since the last Go Live. */
  #hasBegun = false;
  /**
   * Whether a relay carried the broadcast when the owner was last signed in. The owner may have ended it there since,
   * so this PC must not send it to the platforms.
   */
  #isLeftToRelay = false;
  /** Since when every source has sent without a break, and no source has come or gone. */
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

  /** Whether all viewers see the streamer at the moment. */
  get isLit(): boolean {
    const isNow = ({ latestLive }: Viewers) => latestLive !== undefined && steadyNow() - latestLive.at <= 2 * FRAME_MS;
    return this.#platforms.every(isNow) || this.#relays.some(isNow);
  }

  /** Viewers have seen the latest broadcast, and nothing has happened that may end it. */
  get hasBegun(): boolean {
    const litAt = Math.max(...[...this.#platforms, ...this.#relays].map(({ latestLive }) => latestLive?.at ?? 0));
    return this.streamer.isBroadcastDue && litAt > this.streamer.newFrom;
  }

  /** Lets a platform show nothing for `ms`, or all platforms if `host` isn't a platform. */
  excuse(ms: number, host = ''): void {
    const excused = PLATFORMS.some((name) => name === host) ? [host] : PLATFORMS;
    for (const name of excused) {
      this.#excusedUntil.set(name, Math.max(this.#excusedUntil.get(name) ?? 0, steadyNow() + ms));
    }
  }

  /** The PC has slept: everything has to connect again, and a delay that was playing out needs more time. */
  wake(): void {
    this.#followAbsence(); // The sources may leave at this very moment.
    this.excuse(RETRY_MS);
    this.#undrainedAt = steadyNow();
  }

  /** Returns the first rule that is broken. */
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
      // Another media process begins the program and its delay anew.
      streamer.delay.mayBeLost();
      streamer.mediaProcessDied();
      this.excuse(0);
      this.#hasBegun = false;
    }
    this.#mediaPid = pid;
    this.#followAbsence();
    this.#followSignIn();
    const isObsHeld = Boolean(streamer.app?.streaming.shadow.obsHeldBecause);
    const isObsAlone = streamer.isBroadcastDue && !isObsHeld && !stage.phone.feed && !stage.studio.isStreaming;
    if (!stage.ffmpeg.canLaunch) this.excuse(RETRY_MS);
    else if (!streamer.app || (streamer.goLive !== 'ordered' && !isObsAlone)) this.excuse(0);
    else if (!this.#canReadDestinations()) this.excuse(RETRY_MS);
    const showable = this.#showable();
    const now = steadyNow();
    for (const { name, server, latestLive } of this.#platforms) {
      // Over a narrow line, pictures may come at any time.
      const isNarrow = [name, ...RELAYS].some((host) => stage.serverOf(host).linePace < 1);
      if (!stage.isReachable(name) || server.isStuck || isNarrow) this.excuse(0, name);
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
    if (!this.streamer.isBroadcastDue) this.#isLeftToRelay = false;
    else if (service.mood !== 'signed out') this.#isLeftToRelay = litAt(this.#relays) > litAt(this.#platforms);
    const hasTrouble = RELAYS.some((name) => !isReachable(name) || serverOf(name).isStuck);
    if (this.#isLeftToRelay && service.mood === 'signed out' && hasTrouble) this.excuse(RETRY_MS);
  }

  /**
   * Whether a platform gets the rest of a stopped broadcast from this PC, though viewers watched it through a relay
   * until then.
   */
  #movesAfterStop(host: string, { recordedAt }: Picture): boolean {
    const { isStopped, stoppedAt } = this.streamer;
    if (!isStopped || recordedAt > stoppedAt || !PLATFORMS.some((name) => name === host)) return false;
    const litFor = (viewers: readonly Viewers[]) => Math.max(...viewers.map(({ latestLive }) => latestLive?.at ?? 0));
    return litFor(this.#relays) > Math.max(stoppedAt, litFor(this.#platforms));
  }

  /**
   * The end of the card ends the broadcast and its Go Live: a source that connects later has to wait for another Go
   * Live.
   */
  #followAbsence(): void {
    const { streamer, stage } = this;
    const { pressedAt, heardAt } = streamer;
    const litAt = Math.max(...[...this.#platforms, ...this.#relays].map(({ latestLive }) => latestLive?.at ?? 0));
    // Without an ffmpeg that pulls it, the phone's picture doesn't reach this PC.
    const isPhonePulled = stage.ffmpeg.canLaunch || [...stage.pc.ffmpegs].some(({ isPull }) => isPull);
    if (!isPhonePulled) this.#pullEndedAt = steadyNow();
    const isSending = (feed: Feed | undefined) =>
      feed?.hasPicture === true && (feed !== stage.phone.feed || isPhonePulled);
    const isGraceKnown = this.#isGraceKnown;
    if (Object.values(this.#needed()).flat().some(isSending)) {
      this.#showableAt = steadyNow();
      this.#wasGraceKnown = isGraceKnown;
    }
    // A relay that merges the sources may have the phone's picture, and nobody on this PC knows of it.
    const isMergedHere = stage.studio.isStreaming || streamer.app?.streaming.shadow.runsLocalSwitcher === true;
    if (this.#feeds.some((feed) => feed) || !isMergedHere) this.#sourceAt = steadyNow();
    // Until the app has heard of a Stop, viewers still see the stopped broadcast.
    const newFrom = Math.max(heardAt, streamer.stoppedAt + HEARD_MS);
    if (this.#sourceAt === steadyNow() || heardAt >= this.#sourceAt) this.#hasBegun = litAt > newFrom;
    const goneMs = (since: number, orderedAt: number) => steadyNow() - Math.max(since, orderedAt);
    if (streamer.goLive === 'none' || goneMs(this.#showableAt, pressedAt) < GRACE_SEC * 1000 - CARD_MS) return;
    streamer.mayEnd({ byItself: true, isCardOver: true });
    const graceSec = isGraceKnown && this.#wasGraceKnown ? GRACE_SEC : DEFAULT_RECONNECT_GRACE_SEC;
    const cardMs = graceSec * 1000 + CARD_MS;
    if (this.#hasBegun && goneMs(this.#sourceAt, heardAt) > cardMs + streamer.delay.mostMs) streamer.stopped();
  }

  /** Whether the app has read how long viewers wait for a lost source. Until then its default counts. */
  get #isGraceKnown(): boolean {
    return this.stage.service.answers.get(RELAY_STATUS)?.includes('reconnectGraceSec') === true;
  }

  /** The studio's broadcast has ended by itself, which it may do only when no source is left. */
  endedByItself(): void {
    if (this.streamer.goLive !== 'ordered' || this.streamer.isEndExpected) return;
    const isPullThere = this.stage.ffmpeg.canLaunch && steadyNow() - this.#pullEndedAt > PULL_BACK_MS;
    const missed = isPullThere && this.#showable().find(({ since }) => steadyNow() - since > SHOWN_AFTER_MS);
    if (missed) this.#wrongs.push(`the broadcast ends, though ${missed.feed.encoder.origin} sends pictures`);
    this.streamer.mayEnd({ byItself: true });
  }

  /**
   * The shortest delay with which viewers may get this picture. The last pictures of a source that has left may come
   * without a delay.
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
   * The phone's picture breaks off on its way to this PC, which may end the program just as the end of the phone does.
   */
  pullEnds(): void {
    this.#pullEndedAt = this.#steadySince = steadyNow();
    this.streamer.delay.programEnds();
  }

  /** Whether the app can know the destinations: once read, they serve while the service has a bad day. */
  #canReadDestinations(): boolean {
    const { mood, answers } = this.stage.service;
    const list = '/api/streaming/destinations';
    return (
      mood === 'answering' || [list, ...PLATFORMS.map((id) => `${list}/${id}/key`)].every((path) => answers.has(path))
    );
  }

  #showable(): Showable[] {
    const needed = this.#needed();
    const names = Object.keys(needed).join();
    if (names !== this.#names) this.#neededSince = steadyNow();
    this.#names = names;
    return Object.values(needed).flatMap((feeds) => {
      const sending = feeds.flatMap((feed) => (feed?.hasPicture ? [feed] : []));
      const [feed] = sending;
      const since = Math.max(this.#neededSince, ...sending.map(({ steadySince }) => steadySince));
      return feed && sending.length === feeds.length ? [{ feed, since }] : [];
    });
  }

  /** The sources that the program can show now, each with the feeds that it needs. */
  #needed(): Readonly<Record<string, readonly (Feed | undefined)[]>> {
    const { obs, phone, studio, service, isReachable, serverOf } = this.stage;
    const { irlWanted: isPhoneWanted, activeStreamPath = null } = this.streamer.app?.streaming.shadow ?? {};
    const relay = recordOf(JSON.parse(service.answers.get(RELAY_STATUS) ?? '{}'));
    const isPodMissing = relay.pod === true && !(relay.hostname && isReachable('pod') && !serverOf('pod').isStuck);
    if (isPodMissing) return {};
    const needed = { OBS: [obs.feed] };
    // An OBS that is on air without the switcher stays there for as long as it is connected.
    if (activeStreamPath?.startsWith('/live/')) return needed;
    // The studio needs the phone whose picture it shows, if the phone was there since the last Go Live.
    const isPhoneComposed = phone.seenAt > Math.max(studio.startedAt, this.streamer.beganAt);
    if (studio.isStreaming) return { ...needed, studio: isPhoneComposed ? [studio.feed, phone.feed] : [studio.feed] };
    return relay.enabled !== true && isPhoneWanted ? { ...needed, phone: [phone.feed] } : needed;
  }

  /**
   * How long a source may wait to be shown. In another size than the program's, it waits until no source in the
   * program's size is expected any more.
   */
  #patienceWith({ encoder: { size, picturesPerGroup } }: Feed): number {
    const shown = [...this.#platforms, ...this.#relays].flatMap(({ latestLive }) => latestLive ?? []);
    const delayMs = this.streamer.delay.mostMs;
    // A program has a size even before viewers have seen it.
    const sent = this.stage.encoders.usedSince(steadyNow() - SIZE_MS - delayMs);
    const isOther = [...shown.map(({ encoder }) => encoder), ...sent].some((other) => other.size.width !== size.width);
    const { serverOf, ffmpeg } = this.stage;
    const stuck = RELAYS.filter((name) => serverOf(name).isStuck);
    const areBothStuck = stuck.includes('relay-a') && stuck.includes('relay-b');
    // Each ffmpeg has to start, and may wait for a keyframe.
    const bothMs = BOTH_RELAYS_MS + 3 * (ffmpeg.takesMs + picturesPerGroup * FRAME_MS);
    const relayMs = areBothStuck ? bothMs : stuck.length > 0 ? RELAY_MS : 0;
    const graceSec = this.#isGraceKnown ? GRACE_SEC : DEFAULT_RECONNECT_GRACE_SEC;
    return SHOWN_AFTER_MS + delayMs + (isOther ? graceSec * 1000 : 0) + relayMs;
  }
}

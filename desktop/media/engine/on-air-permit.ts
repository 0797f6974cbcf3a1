/**
 * The permit for the program to go on air. The streamer's Go Live gives it until a Stop. A publish of the streamer's
 * OBS gives it to OBS's own picture, for that one broadcast, and never to the studio's.
 */
import type { StreamerObs } from '#protocol/streaming-snapshot.ts';

/** How long the streamer's OBS may take to connect again after a crash or a lost connection. */
const RECONNECT_MS = 60_000;
/** How long a Stop counts for an OBS that lost its connection: it tries again in ever longer pauses. */
const STOPPED_MS = 10 * 60_000;

interface ObsPublish {
  /** It reached this process, not only one before. */
  readonly hasCome: boolean;
  isStopped: boolean;
  /** Its own picture was stopped last, or is held, and the next Go Live is for it. */
  isGoLiveFor: boolean;
  /** OBS came back to a broadcast that had been stopped before, or that had ended without the streamer. */
  isHeld: boolean;
  /** Its broadcast was on air when the media process before this one died, and hasn't gone on yet. */
  isResumed: boolean;
}

export class OnAirPermit {
  /** For OBS: for the streamer's own alone, until a picture goes out. */
  #goLive: 'none' | 'for OBS' | 'for all' = 'none';
  #isOwnBroadcast = false;
  /** The publishes of the streamer's OBS, each until its end. */
  readonly #publishes = new Map<string, ObsPublish>();
  /** The publish that lost its connection; the next one carries on its broadcast. */
  #returning: ObsPublish | undefined;
  #limit: NodeJS.Timeout | undefined;
  /** Until then, or until OBS has come, an OBS may be on its way that connected in vain before this process began. */
  #newUntil = performance.now() + RECONNECT_MS;

  /** `onObsGone` hears of an OBS that was expected back and has not come. */
  constructor(private readonly onObsGone: () => void) {}

  get isGoLiveOrdered(): boolean {
    return this.#goLive !== 'none';
  }

  get isGoLiveForAll(): boolean {
    return this.#goLive === 'for all';
  }

  /** Go Live is ordered, or the streamer's OBS began this broadcast by itself. */
  get isGiven(): boolean {
    return this.isGoLiveOrdered || this.#isOwnBroadcast;
  }

  get streamerObs(): StreamerObs {
    const all = this.#all;
    if (all.length === 0) return 'absent';
    return all.some(({ isStopped }) => isStopped) ? 'stopped' : 'publishing';
  }

  get isObsSending(): boolean {
    return this.#publishes.size > 0;
  }

  /** Also once that Go Live has put it on air again. */
  get isGoLiveForObs(): boolean {
    return [...this.#publishes.values()].some(({ isGoLiveFor }) => isGoLiveFor);
  }

  /** OBS publishes and says LIVE itself, and the streamer has to be told that nobody sees it. */
  get isObsHeld(): boolean {
    return [...this.#publishes.values()].some(({ isHeld }) => isHeld);
  }

  /** While the broadcast of the streamer's OBS waits to go on after a crash. Another source may be back before OBS. */
  get isObsResumed(): boolean {
    return this.#all.some(({ isResumed, isStopped }) => isResumed && !isStopped);
  }

  /** Go Live, which undoes an earlier Stop, or its withdrawal. */
  orderGoLive(isOrdered: boolean, isForObs = false): void {
    this.#goLive = !isOrdered ? 'none' : isForObs ? 'for OBS' : 'for all';
    if (!isOrdered) return;
    this.#isOwnBroadcast = false;
    // Pressed once more, it means the same.
    if (isForObs) for (const publish of this.#all) publish.isGoLiveFor = true;
    this.#releaseObs();
  }

  /** The Stop was for an earlier broadcast than the one that OBS has begun, also if it has just lost its connection. */
  takeBackObsStop(): void {
    this.#releaseObs();
    this.#expect(this.#returning);
  }

  /** Permits a new broadcast, unless OBS only reconnects to one that was stopped. True when it doesn't reconnect. */
  streamerObsBegan(publishId: string): boolean {
    const isNew = this.#returning === undefined;
    const { isStopped = false, isGoLiveFor = false, isResumed = false } = this.#returning ?? {};
    this.#expect(undefined);
    this.#newUntil = 0;
    this.#publishes.set(publishId, {
      hasCome: true,
      isStopped,
      isGoLiveFor: isStopped || isGoLiveFor,
      isHeld: isStopped,
      isResumed,
    });
    if (isStopped) console.log('[streaming] OBS is back, but its broadcast was stopped: holding it');
    return isNew;
  }

  streamerObsEnded(publishId: string, isLost: boolean): void {
    const publish = this.#publishes.get(publishId);
    this.#publishes.delete(publishId);
    if (publish && isLost) this.#expect(publish);
  }

  /** The streamer's OBS published to the media process before this one, and connects again by itself. */
  expectStreamerObs(): void {
    this.#expect({ hasCome: false, isStopped: false, isGoLiveFor: false, isHeld: false, isResumed: false });
  }

  /** No OBS can be on its way from before this process. */
  expectNoStreamerObs(): void {
    this.#newUntil = 0;
  }

  /** What the media process before this one has left is on air again as soon as there is a picture. */
  resume(): void {
    for (const publish of this.#all) publish.isResumed = true;
  }

  /** Lets a Stop also cover an OBS that could not connect yet. */
  expectObsOnItsWay(): void {
    if (this.#all.length === 0 && performance.now() < this.#newUntil) this.expectStreamerObs();
  }

  /** Whether the program may go on air while it shows `source`. Only "A" and the streamer's OBS, "B", ever can. */
  covers(source: string | null): boolean {
    if (source === 'B') {
      return this.isGoLiveOrdered || [...this.#publishes.values()].some(({ isStopped }) => !isStopped);
    }
    return source === 'A' && this.isGoLiveOrdered;
  }

  /**
   * A permitted program is on air; from here on its breaks and restarts belong to the same broadcast. True when a Go Live
   * is over with that: it was for the streamer's OBS alone, and would outlive its broadcast.
   */
  broadcastBegan({ isObsAlone }: { readonly isObsAlone: boolean }): boolean {
    const isLeftToObs = this.#goLive === 'for OBS' && isObsAlone;
    if (isLeftToObs) this.#goLive = 'none';
    else if (this.#goLive === 'for OBS') this.#goLive = 'for all';
    for (const publish of this.#all) publish.isResumed = false;
    this.#isOwnBroadcast = !this.isGoLiveOrdered;
    return isLeftToObs;
  }

  broadcastEnded(): void {
    this.#isOwnBroadcast = false;
  }

  /** Nothing goes out again before the next Go Live or a new publish of the streamer's OBS. */
  stop({ isObsShown = true } = {}): void {
    this.#goLive = 'none';
    this.#isOwnBroadcast = false;
    const going = this.#all.filter(({ isStopped }) => !isStopped);
    for (const publish of going) Object.assign(publish, { isStopped: true, isGoLiveFor: isObsShown });
    if (this.#returning) this.#expect(this.#returning);
  }

  /** A Stop that the streamer hasn't pressed. */
  hold(): void {
    for (const publish of this.#all) publish.isHeld ||= !publish.isStopped;
    this.stop();
  }

  #releaseObs(): void {
    // Expected only for the sake of the Stop, it may not exist.
    if (this.#returning?.hasCome === false && this.#returning.isStopped) this.#expect(undefined);
    for (const publish of this.#all) Object.assign(publish, { isStopped: false, isHeld: false });
  }

  get #all(): ObsPublish[] {
    return [...this.#publishes.values(), ...(this.#returning ? [this.#returning] : [])];
  }

  #expect(publish: ObsPublish | undefined): void {
    clearTimeout(this.#limit);
    this.#returning = publish;
    if (!publish) return;
    const waitMs = publish.hasCome && publish.isStopped ? STOPPED_MS : RECONNECT_MS;
    this.#limit = setTimeout(() => {
      this.#returning = undefined;
      this.onObsGone();
    }, waitMs).unref();
  }
}

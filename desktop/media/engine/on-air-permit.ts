/**
 * The permit for the program to go on air. The streamer's Go Live gives it until a Stop. A publish of the streamer's
 * OBS gives it to OBS's own picture, for that one broadcast, and never to the studio's.
 */

/** How long the streamer's OBS may take to connect again after a crash or a lost connection. */
const RECONNECT_MS = 60_000;

export class OnAirPermit {
  #isGoLiveOrdered = false;
  #isOwnBroadcast = false;
  /** The publishes of the streamer's OBS, each until its end. */
  readonly #streamerObs = new Map<string, { isStopped: boolean }>();
  /** Until this time a publish of the streamer's OBS is a reconnect, not a new broadcast. */
  #obsReturnsUntil = 0;
  /** The broadcast that such a reconnect carries on has been stopped. */
  #isReturnStopped = false;

  get isGoLiveOrdered(): boolean {
    return this.#isGoLiveOrdered;
  }

  /** Go Live is ordered, or the streamer's OBS began this broadcast by itself. */
  get isGiven(): boolean {
    return this.#isGoLiveOrdered || this.#isOwnBroadcast;
  }

  /** Go Live, or its withdrawal. */
  orderGoLive(isOrdered: boolean): void {
    this.#isGoLiveOrdered = isOrdered;
    if (isOrdered) this.#isOwnBroadcast = false;
  }

  /** Permits a new broadcast, unless OBS only reconnects to one that was stopped. */
  streamerObsBegan(publishId: string): void {
    const isStopped = this.#isStoppedObsExpected;
    this.#obsReturnsUntil = 0;
    this.#streamerObs.set(publishId, { isStopped });
    if (isStopped) console.log('[streaming] OBS is back, but its broadcast was stopped: holding it');
  }

  streamerObsEnded(publishId: string, isLost: boolean): void {
    const publish = this.#streamerObs.get(publishId);
    this.#streamerObs.delete(publishId);
    if (publish && isLost) this.expectObs(publish);
  }

  /** Whether the program may go on air while it shows `source`. Only "A" and the streamer's OBS, "B", ever can. */
  covers(source: string | null): boolean {
    if (source === 'B')
      return this.#isGoLiveOrdered || [...this.#streamerObs.values()].some(({ isStopped }) => !isStopped);
    return source === 'A' && this.#isGoLiveOrdered;
  }

  /** A permitted program is on air; from here on its breaks and restarts belong to the same broadcast. */
  broadcastBegan(): void {
    this.#isOwnBroadcast = !this.#isGoLiveOrdered;
  }

  broadcastEnded(): void {
    this.#isOwnBroadcast = false;
  }

  /** Nothing goes out again before the next Go Live or a new publish of the streamer's OBS. */
  stop(): void {
    this.#isGoLiveOrdered = false;
    this.#isOwnBroadcast = false;
    this.#isReturnStopped = true;
    for (const publish of this.#streamerObs.values()) publish.isStopped = true;
  }

  /** The streamer's OBS has lost its connection to this media process or, by a crash, to the one before. */
  expectObs({ isStopped }: { isStopped: boolean }): void {
    this.#obsReturnsUntil = Date.now() + RECONNECT_MS;
    this.#isReturnStopped = isStopped;
  }

  /** The streamer's OBS publishes, or will in a moment, and has been taken off air. */
  get isStreamerObsStopped(): boolean {
    return this.#isStoppedObsExpected || [...this.#streamerObs.values()].some(({ isStopped }) => isStopped);
  }

  get #isStoppedObsExpected(): boolean {
    return this.#isReturnStopped && Date.now() < this.#obsReturnsUntil;
  }
}

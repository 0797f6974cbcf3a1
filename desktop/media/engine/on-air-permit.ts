/**
 * Who may put the program on air. The streamer's Go Live allows it until a Stop. A publish of the streamer's own OBS
 * allows its own picture, for that one broadcast, and never the studio's.
 */

/** How long the streamer's own OBS may take to connect again after a crash or a lost connection. */
const RECONNECT_MS = 60_000;

export class OnAirPermit {
  #isOrdered = false;
  #isOwnBroadcast = false;
  /** The publishes of the streamer's own OBS, each until its end. */
  readonly #ownObs = new Map<string, { isStopped: boolean }>();
  /** Until then a publish of the streamer's own OBS is no new wish: it has lost its connection and connects again. */
  #obsReturnsUntil = 0;
  /** The broadcast that it carries on has been stopped. */
  #isReturnStopped = false;

  /** Go Live stands. */
  get isOrdered(): boolean {
    return this.#isOrdered;
  }

  /** The broadcast is wanted right now. */
  get isGranted(): boolean {
    return this.#isOrdered || this.#isOwnBroadcast;
  }

  /** Go Live, or its withdrawal. */
  order(wanted: boolean): void {
    this.#isOrdered = wanted;
    if (wanted) this.#isOwnBroadcast = false;
  }

  /** A broadcast of its own, unless it only carries on one that was stopped. */
  ownObsBegan(publishId: string): void {
    const isStopped = this.#isStoppedObsExpected;
    this.#obsReturnsUntil = 0;
    this.#ownObs.set(publishId, { isStopped });
    if (isStopped) console.log('[streaming] OBS is back, but its broadcast was stopped: holding it');
  }

  ownObsEnded(publishId: string, isLost: boolean): void {
    const publish = this.#ownObs.get(publishId);
    this.#ownObs.delete(publishId);
    if (publish && isLost) this.expectObs(publish);
  }

  /** Whether the program may go on air now that it shows `source`. Only "A" and "B", the streamer's own OBS, can. */
  allows(source: string | null): boolean {
    if (source === 'B') return this.#isOrdered || [...this.#ownObs.values()].some(({ isStopped }) => !isStopped);
    return source === 'A' && this.#isOrdered;
  }

  /** An allowed program is on air; from here on its breaks and restarts belong to the same broadcast. */
  broadcastBegan(): void {
    this.#isOwnBroadcast = !this.#isOrdered;
  }

  broadcastEnded(): void {
    this.#isOwnBroadcast = false;
  }

  /** Nothing goes out again before the next Go Live or a new publish of the streamer's own OBS. */
  stop(): void {
    this.#isOrdered = false;
    this.#isOwnBroadcast = false;
    this.#isReturnStopped = true;
    for (const publish of this.#ownObs.values()) publish.isStopped = true;
  }

  /** The streamer's own OBS has lost its connection to this media process or, by a crash, to the one before. */
  expectObs({ isStopped }: { isStopped: boolean }): void {
    this.#obsReturnsUntil = Date.now() + RECONNECT_MS;
    this.#isReturnStopped = isStopped;
  }

  /** The streamer's own OBS publishes, or will in a moment, and has been taken off air. */
  get isOwnObsStopped(): boolean {
    return this.#isStoppedObsExpected || [...this.#ownObs.values()].some(({ isStopped }) => isStopped);
  }

  get #isStoppedObsExpected(): boolean {
    return this.#isReturnStopped && Date.now() < this.#obsReturnsUntil;
  }
}

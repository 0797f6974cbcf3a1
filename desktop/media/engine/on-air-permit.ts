/**
 * Who may put the program on air. The streamer's Go Live allows it until a Stop. A publish of the streamer's own OBS
 * allows its own picture, for that one broadcast, and never the studio's.
 */

/** How long after a crash the streamer's own OBS may take to connect again. */
const RECONNECT_MS = 60_000;

export class OnAirPermit {
  #isOrdered = false;
  #isOwnBroadcast = false;
  /** The publishes of the streamer's own OBS, each until its end. */
  readonly #ownObs = new Map<string, { isStopped: boolean }>();
  /** Until then a publish of the streamer's own OBS carries on a broadcast that was stopped before a crash. */
  #stoppedObsReturnsUntil = 0;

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
    this.#stoppedObsReturnsUntil = 0;
    this.#ownObs.set(publishId, { isStopped });
    if (isStopped) console.log('[streaming] OBS is back after a restart, but its broadcast was stopped: holding it');
  }

  ownObsEnded(publishId: string): void {
    this.#ownObs.delete(publishId);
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
    for (const publish of this.#ownObs.values()) publish.isStopped = true;
  }

  /** The broadcast was stopped in a media process that died since: its OBS may come back, but not on air. */
  expectStoppedObs(): void {
    this.#stoppedObsReturnsUntil = Date.now() + RECONNECT_MS;
  }

  /** The streamer's own OBS publishes, or will in a moment, and has been taken off air. */
  get isOwnObsStopped(): boolean {
    return this.#isStoppedObsExpected || [...this.#ownObs.values()].some(({ isStopped }) => isStopped);
  }

  get #isStoppedObsExpected(): boolean {
    return Date.now() < this.#stoppedObsReturnsUntil;
  }
}

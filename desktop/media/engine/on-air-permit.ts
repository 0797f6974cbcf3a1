/**
 * Who may put the program on air. The streamer's Go Live allows it until a Stop. A publish of the streamer's own OBS
 * allows its own picture, for that one broadcast, and never the studio's.
 */
export class OnAirPermit {
  #isOrdered = false;
  #isOwnBroadcast = false;
  /** Publishes of the streamer's own OBS that no Stop has ended yet. */
  readonly #ownObs = new Set<string>();

  /** The broadcast is wanted right now. */
  get isGranted(): boolean {
    return this.#isOrdered || this.#isOwnBroadcast;
  }

  /** Go Live, or its withdrawal. */
  order(wanted: boolean): void {
    this.#isOrdered = wanted;
    if (!wanted) this.#isOwnBroadcast = false;
  }

  ownObsBegan(publishId: string): void {
    this.#ownObs.add(publishId);
  }

  ownObsEnded(publishId: string): void {
    this.#ownObs.delete(publishId);
  }

  /** Whether the program may go on air now that it shows `source`; "B" is the streamer's own OBS. */
  allows(source: string | null): boolean {
    return this.#isOrdered || (source === 'B' && this.#ownObs.size > 0);
  }

  /** An allowed program goes on air; from here on its breaks and restarts belong to the same broadcast. */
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
    this.#ownObs.clear();
  }
}

/** One launch of the studio, from the moment at which it is asked for: whom it is for, and whether they still want it. */
export class Launch {
  /** Nobody waited for it to go live when it was asked for. */
  readonly isWarm: boolean;
  /** It was not refused; from here on the engine knows of a Go Live. */
  isUnderWay: boolean;
  readonly #controller = new AbortController();
  /** The latest one that it is meant for. */
  #goLive: AbortSignal | undefined;
  #hasJoined = false;

  /** `goesOn`: it replaces a studio that nobody has turned off. */
  constructor(
    goLive?: AbortSignal,
    readonly goesOn = false,
  ) {
    this.#goLive = goLive;
    this.isWarm = !goLive;
    this.isUnderWay = goesOn;
  }

  static thatGoesOn(): Launch {
    return new Launch(undefined, true);
  }

  /** Aborted once nobody wants the studio any more. */
  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  callOff(): void {
    this.#controller.abort();
  }

  /** A Go Live waits for it. */
  get isGoLive(): boolean {
    return this.#goLive?.aborted === false;
  }

  /** The Go Live that waited for it was stopped. */
  get isTakenBack(): boolean {
    return this.#goLive?.aborted === true;
  }

  /** For a Go Live that comes while it is under way, and is told that the studio is coming. */
  join(goLive: AbortSignal): void {
    this.#goLive = goLive;
    this.#hasJoined = true;
  }

  /** Somebody who was told that the studio is coming still waits. */
  get isPromised(): boolean {
    return this.#hasJoined && this.isGoLive;
  }

  /** One failure must not end it: a broadcast may go on with it, or was promised it. */
  get isMissed(): boolean {
    return this.goesOn || this.isPromised;
  }
}

/** Ends a broadcast that has lost every source, unless a source comes back in time. */
import { repeat, steadyNow } from '#platform/os/steady-clock.ts';
import { RepeatingTimer } from '#shared/irl/repeating-timer.ts';

const TICK_MS = 1000;
/** How long a source that has come back may take to show its picture. */
const PICTURE_DUE_MS = 15_000;

export interface ReconnectGraceWorld {
  /** How long viewers wait for a source. */
  readonly graceSec: () => number;
  /** Whether a source sends pictures that may go on air. */
  readonly isPictureThere: () => boolean;
  /** Called when the wait is over, and then every second until `end` is called. */
  readonly onOver: () => void;
}

export class ReconnectGrace {
  /** The time from which the wait counts. Undefined while the program has a source. */
  #from: number | undefined;
  readonly #ticks = new RepeatingTimer(TICK_MS, () => this.#look(), repeat);

  constructor(private readonly world: ReconnectGraceWorld) {}

  get isRunning(): boolean {
    return this.#from !== undefined;
  }

  /** A second call doesn't prolong the wait. For `unseenMs`, viewers still see the delayed rest of the program. */
  begin(unseenMs = 0): void {
    this.#from = Math.min(this.#from ?? Infinity, steadyNow() + unseenMs);
    this.#ticks.start();
    this.#look();
  }

  /** Called when the streamer presses Go Live. */
  beginAnew(): void {
    if (this.#from !== undefined) this.#from = Math.max(this.#from, steadyNow());
  }

  /** If the source shows no picture within a moment, the wait begins anew. */
  sourceIsBack(): void {
    if (this.#from !== undefined) this.#from = steadyNow() + PICTURE_DUE_MS;
  }

  end(): void {
    this.#from = undefined;
    this.#ticks.stop();
  }

  #look(): void {
    if (this.#from === undefined) return;
    const pictureMs = this.world.isPictureThere() ? PICTURE_DUE_MS : 0;
    if (steadyNow() - this.#from >= this.world.graceSec() * 1000 + pictureMs) this.world.onOver();
  }
}

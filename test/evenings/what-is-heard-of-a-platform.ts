/**
 * Judges what the app tells the streamer about a single platform, while others show the broadcast. There are three rules:
 *
 * - While its viewers see the broadcast, if only its card, no notification may say that nobody does there.
 * - If they see nothing, the streamer must hear so within a minute.
 * - The streamer must not hear it again before they have seen the broadcast for a while.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { HANG_MS } from './stage.ts';

/** Each of the app's two processes can hang once. */
const NOTICED_MS = 2 * HANG_MS;
const SILENT_MS = 60_000 + NOTICED_MS;
/** A longer time between two looks means that the PC has slept. */
const STEP_MS = 5000;
/** Until its viewers have seen the broadcast for this long, the same trouble goes on, and must not be told again. */
const SAME_MS = 10_000;
/** From then on, the trouble is a new one, which must be told again. */
const NEW_MS = 30_000;

export interface PlatformHearing {
  /** Undefined if nobody can tell, for example because its viewers see over a slow line what is long over. */
  readonly isServed: () => boolean | undefined;
  /** When the present broadcast began at the earliest and at the latest. Each broadcast has its own news. */
  readonly beganAt: () => readonly [earliest: number, latest: number];
  /** Whether its viewers should see the streamer: they do on another platform, and this one is turned on, too. */
  readonly isDue: () => boolean;
}

export class PlatformNotices {
  #perhapsUnseenAt = steadyNow();
  #fineAt = steadyNow();
  #lookedAt = steadyNow();
  #toldAt = -1;
  /** For how long its viewers have seen the broadcast without a break since that notification. */
  #seenMs = 0;
  #doubtfulSince: number | undefined;
  #wrong: string | undefined;

  constructor(
    private readonly name: string,
    private readonly hearing: PlatformHearing,
  ) {}

  take(title: string): void {
    if (!title.endsWith(`Nobody sees you on ${this.name}`)) return;
    this.check();
    const [, latest] = this.hearing.beganAt();
    const isSame = this.#toldAt > latest && this.#seenMs < SAME_MS;
    if (isSame) this.#wrong ??= `the streamer is told twice that nobody sees them on ${this.name}`;
    this.#toldAt = steadyNow();
    this.#seenMs = 0;
    if (steadyNow() - this.#perhapsUnseenAt > NOTICED_MS) this.#doubtfulSince = steadyNow();
  }

  get #isTold(): boolean {
    const [earliest] = this.hearing.beganAt();
    return this.#toldAt >= earliest && this.#seenMs < NEW_MS;
  }

  check(): string | undefined {
    const now = steadyNow();
    const isServed = now - this.#lookedAt > STEP_MS ? undefined : this.hearing.isServed();
    this.#lookedAt = now;
    if (isServed !== true) this.#perhapsUnseenAt = now;
    const seenMs = isServed === undefined ? SAME_MS : now - Math.max(this.#perhapsUnseenAt, this.#toldAt);
    this.#seenMs = Math.max(this.#seenMs, seenMs);
    if (isServed !== false || this.#isTold || !this.hearing.isDue()) this.#fineAt = now;
    // The platform may have stopped showing the streamer at the same moment.
    if (isServed !== true) this.#doubtfulSince = undefined;
    if (now - (this.#doubtfulSince ?? now) > NOTICED_MS)
      this.#wrong ??= `viewers see the streamer on ${this.name}, where nobody does according to a notification`;
    if (now - this.#fineAt > SILENT_MS)
      this.#wrong ??= `nobody sees the streamer on ${this.name}, who hears nothing of it`;
    return this.#wrong;
  }
}

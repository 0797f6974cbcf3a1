/**
 * Plays the card that viewers see while a stream delay fills up. Another clip, such as a countdown, can replace the
 * card only at the end of a repetition.
 */
import { CardLoop } from '../cards/card-loop.ts';
import { clipFrom } from '../cards/clip-from.ts';
import type { FlvTag } from '../flv.ts';
import type { ProgramOutput } from '../program-output.ts';

/** How long before the delayed program the countdown begins. */
export const COUNTDOWN_LEAD_SEC = 60;
/** Each clip that waits to be played takes memory. */
export const MAX_PENDING_CARD = 4;

type Clip = readonly FlvTag[];

export interface DelayReply {
  readonly ok: boolean;
  /** Why the request was refused. Empty if `ok` is true. */
  readonly reason: string;
}

export interface AppendReply extends DelayReply {
  /** How many clips viewers have not seen yet. */
  readonly pending: number;
}

export interface AppendOptions {
  readonly countdown?: boolean;
  /** What the countdown shows when it begins. If viewers have less time left to wait, its beginning is skipped. */
  readonly leftSec?: number;
}

export interface DelayCardOptions {
  readonly program: ProgramOutput;
  readonly card: Clip;
  readonly countdown: Clip;
  readonly frameMs: number;
  /** How long viewers have to wait for the delayed program. 0 if no delay is filling up. */
  readonly resumeInSec: () => number;
}

export class DelayCard {
  readonly #loop: CardLoop;
  readonly #resumeInSec: () => number;
  #card: Clip;
  #countdown: Clip;
  #isOnAir = false;
  #showsCountdown = false;
  #hasShownSegment = false;
  #segments: (AppendOptions & { tags: Clip })[] = [];

  constructor({ program, card, countdown, frameMs, resumeInSec }: DelayCardOptions) {
    this.#loop = new CardLoop(program, frameMs);
    this.#resumeInSec = resumeInSec;
    this.#card = [...card];
    this.#countdown = [...countdown];
  }

  get isInstalled(): boolean {
    return this.#card.length > 0;
  }

  get countdownOnAir(): boolean {
    return this.#isOnAir && this.#showsCountdown;
  }

  install(clips: { card?: Clip; countdown?: Clip }): DelayReply {
    if (this.#isOnAir) return { ok: false, reason: 'card-on-air' };
    if (clips.card) this.#card = [...clips.card];
    if (clips.countdown) this.#countdown = [...clips.countdown];
    return { ok: true, reason: '' };
  }

  append(tags: Clip, options: AppendOptions): AppendReply {
    this.#dropPassed();
    const reason = this.#refusalOf(tags);
    if (reason === '') this.#segments.push({ ...options, tags: [...tags] });
    return { ok: reason === '', reason, pending: this.pending };
  }

  get pending(): number {
    return this.#segments.length;
  }

  /** A card that is already on air just goes on. */
  start(now: number): void {
    if (this.#isOnAir || !this.isInstalled) return;
    this.#isOnAir = true;
    this.#loop.start(this.#card, now);
    this.pump(now);
  }

  pump(now: number): void {
    if (this.#isOnAir) this.#loop.pump(now, () => this.#chooseNext(now));
  }

  leaveAir(): void {
    this.#isOnAir = false;
    this.#showsCountdown = false;
    this.#hasShownSegment = false;
    this.#segments = [];
  }

  #refusalOf(tags: Clip): string {
    if (!this.#isOnAir) return 'card-not-on-air';
    if (tags.length === 0) return 'no-tags';
    return this.pending < MAX_PENDING_CARD ? '' : 'append-queue-full';
  }

  /** Drops the parts of a countdown that are too late, because the next part is already due. */
  #dropPassed(): void {
    while ((this.#segments[1]?.leftSec ?? -1) >= this.#resumeInSec()) this.#segments.shift();
  }

  /** Without another choice, the current clip plays again. */
  #chooseNext(now: number): void {
    this.#dropPassed();
    const segment = this.#segments.shift();
    if (segment) {
      this.#hasShownSegment = true;
      this.#showsCountdown ||= segment.countdown === true;
      this.#loop.goOnWith(this.#inTime(segment.tags, segment.leftSec));
    } else if (this.#isCountdownDue()) {
      this.#showsCountdown = true;
      const lengthMs = this.#countdown.reduce((latest, { timestamp }) => Math.max(latest, timestamp), 0);
      this.#loop.start(this.#inTime(this.#countdown, Math.round(lengthMs / 1000)), now);
    }
  }

  #inTime(countdown: Clip, leftSec = 0): Clip {
    const lateSec = leftSec - this.#resumeInSec();
    return lateSec > 0 ? clipFrom(countdown, lateSec * 1000) : countdown;
  }

  #isCountdownDue(): boolean {
    if (this.#hasShownSegment || this.#showsCountdown || this.#countdown.length === 0) return false;
    const leftSec = this.#resumeInSec();
    return leftSec > 0 && leftSec <= COUNTDOWN_LEAD_SEC;
  }
}

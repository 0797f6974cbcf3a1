/** Keeps what has happened on an evening, and says what the rules make of it. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import type { Obs, Origin } from './sources.ts';
import { type Wish, WISHES } from './what-the-streamer-hears.ts';
import {
  after,
  afterSleep,
  BEGINNING,
  type Happened,
  isDue,
  mayRecord,
  maySee,
  type What,
} from './what-viewers-may-see.ts';

/** The reasons of a status that tells that the program has ended. */
const ENDED: readonly string[] = ['donePublish', 'mode-flip-1b-idle', 'studio-ended'];

interface SoFarWorld {
  readonly obs: Pick<Obs, 'stream' | 'isEndHeard'>;
  readonly now: () => number;
  readonly limits: (what: What) => Pick<Happened, 'seenMs' | 'recordedMs'>;
  readonly onOff?: () => void;
}

export class SoFar {
  #evening = BEGINNING;
  readonly #at = new Map<What, number>();
  /** When everything last went off air. */
  offAt = 0;
  /** When the streamer last asked to be seen while everything was off air. */
  beganAt = 0;
  /** The same, or while nobody could tell whether anything was on air. */
  askedAt = 0;
  wantsToBeSeen: Wish = false;

  constructor(private readonly world: SoFarWorld) {}

  happens(what: What, isSure = true): void {
    const { obs, now, limits, onOff } = this.world;
    const { isOff: wasOff, isDue: wasDue } = this;
    this.#evening = after(this.#evening, { what, at: now(), isSure, obs: obs.stream, ...limits(what) });
    this.#at.set(what, now());
    const wish = WISHES[what];
    if (wish) this.wantsToBeSeen = wish(this.wantsToBeSeen, obs.stream);
    // Otherwise the app takes the new broadcast for the last one, and needn't tell the same trouble again.
    if (wish && wasOff && this.wantsToBeSeen && obs.isEndHeard) this.beganAt = steadyNow();
    if (wish && !wasDue && this.wantsToBeSeen) this.askedAt = steadyNow();
    if (wasOff || !this.isOff) return;
    this.offAt = now();
    onOff?.();
  }

  /** Nobody can tell whether it happens, or whether the app heeds it. */
  mayHappen(what: What): void {
    const { wantsToBeSeen } = this;
    this.happens(what, false);
    if (this.wantsToBeSeen !== wantsToBeSeen) this.wantsToBeSeen = undefined;
  }

  /** Takes the app's own word for what only the app can know. */
  hear({ meta: { reason } }: StatusEvent, isSure: boolean): void {
    if (reason === 'obs-released' && this.goLive !== 'none') this.happens('Go Live has put OBS back on air', isSure);
    if (ENDED.includes(reason)) this.happens('the program has ended');
  }

  /** After a long sleep, viewers see what has gone off air until the time `latest` at most. */
  sleeps(ms: number, latest: number): void {
    this.#evening = afterSleep(this.#evening, ms, latest);
  }

  /** 0 if it hasn't happened yet. */
  lastAt(what: What): number {
    return this.#at.get(what) ?? 0;
  }

  maySee(origin: Origin): boolean {
    return maySee(this.#evening, origin, this.world.now());
  }

  mayRecord(origin: Origin): boolean {
    return mayRecord(this.#evening, origin, this.world.now());
  }

  /** Whether the streamer has begun a broadcast that is certainly not over yet. */
  get isDue(): boolean {
    return isDue(this.#evening);
  }

  /** Whether a Go Live is in force. `unsure`: the app may continue the broadcast or end it. */
  get goLive(): 'ordered' | 'unsure' | 'none' {
    const { now } = this.#evening;
    if (now.every(({ goLive }) => goLive)) return 'ordered';
    return now.some(({ goLive }) => goLive) ? 'unsure' : 'none';
  }

  /** Whether the streamer's OBS may be on air without a Go Live. */
  get isObsAllowed(): boolean {
    return this.#evening.now.some(({ obs }) => obs);
  }

  /** Whether only OBS was asked, which tries to connect again. An app that has just started can't know of it. */
  get isObsAwaited(): boolean {
    return this.goLive === 'none' && this.world.obs.stream === 'lost';
  }

  get isOff(): boolean {
    return this.goLive === 'none' && !this.isObsAllowed;
  }

  /** Whether viewers may still see something that has gone off air. */
  get hasRest(): boolean {
    return this.#evening.rests.some(({ seenUntil }) => seenUntil >= this.world.now());
  }
}

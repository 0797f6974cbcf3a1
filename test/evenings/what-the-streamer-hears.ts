/**
 * Judges what the app tells the streamer, who plays a game and learns from nothing but its notifications. There are two
 * rules:
 *
 * - While viewers see the streamer, no notification may say that nobody does.
 * - Streamers who want to be seen and aren't must hear so within half a minute.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { recordOf } from '#shared/outside-data.ts';
import type { PaperPc } from './paper-pc.ts';
import type { PlatformNotices } from './what-is-heard-of-a-platform.ts';
import { HANG_MS } from './stage.ts';
import type { SoFar } from './so-far.ts';
import type { ObsStream, What } from './what-viewers-may-see.ts';

const SAYS_UNSEEN = /— (Nobody sees you|You are not on air): |Your viewers see only a card\.$/;
/** With a delay, viewers still see the streamer for a while. */
const SAYS_GONE = /Your picture is gone$/;
/** Over a slow line, no picture may arrive for a while. */
const SAYS_LATE = /Your viewers see you late$/;
/** Viewers may still see the delayed rest of the broadcast. */
const SAYS_ENDED = /Your broadcast has ended$/;
/** How long the app may take to notice what viewers see. Each of its two processes can hang once. */
const NOTICED_MS = 2 * HANG_MS;
const SILENT_MS = 30_000 + NOTICED_MS;
/** How long the streamer looks at the page after a press of Go Live or after the PC has woken up. */
const LOOKS_MS = 5000;
/** Until viewers have seen the streamer for this long, a trouble counts as the same, and needn't be told again. */
const OVER_MS = 20_000;
/** A longer time between two looks means that the PC has slept. */
const STEP_MS = 5000;

/** Whether the streamer wants to be seen after an event. Undefined if nobody can tell. */
export type Wish = boolean | undefined;

const YES = () => true;
const NO = () => false;

/**
 * What each event says about the streamer's wish to be seen. What isn't named here leaves the wish as it was: the streamer
 * of a broadcast that ends by itself still wants to be seen.
 */
export const WISHES: Partial<Record<What, (before: Wish, stream: ObsStream) => Wish>> = {
  'Go Live': YES,
  'Start Streaming in OBS': YES,
  'Stop Streaming in OBS': NO,
  Stop: NO,
  'Stop while the app knows of no broadcast': NO,
  'End for everyone': NO,
  'End for everyone, without the switcher': NO,
  /** OBS still says that it is live. */
  'the app quits': (before, stream) => stream !== 'none' && before,
  'another account takes over': NO,
  'OBS is gone, and another account is signed in': NO,
};

export interface Hearing {
  /** Undefined if nobody can tell, for example because viewers see over a slow line what is long over. */
  readonly isSeen: () => boolean | undefined;
  /** Whether the app runs and gets a picture that it could send to viewers. */
  readonly isPictureHere: () => boolean;
  /** How much later than usual viewers may get the picture, because of the stream delay. */
  readonly delayMs: () => number;
}

export class Notices {
  /** When viewers last may have seen nothing of the streamer. */
  #perhapsUnseenAt = steadyNow();
  /** When a notification last said that nobody sees the streamer. */
  #toldAt = -1;
  /** When a notification last said that viewers see the streamer late, which is told once in a broadcast. */
  #lateToldAt = -1;
  /** Such a notification that came while viewers saw the streamer. It is false unless that ended at the same moment. */
  #doubtful: { readonly body: string; readonly at: number } | undefined;
  /** Since then, such a notification holds true, because viewers haven't seen the streamer. */
  #unseenSince = 0;
  /**
   * Whether the streamer knows that the latest Go Live is over: the page has refused it while the streamer still looked at
   * the page, or a notification has told that another device has ended it.
   */
  #isGoLiveOver = false;
  /** The answer to a Go Live that was pressed until then tells the streamer nothing new. */
  #heardOfUntil = -1;
  /** When silence was last no fault. */
  #fineAt = steadyNow();
  #lookedAt = steadyNow();
  #wokeAt = -Infinity;
  #wrong: string | undefined;

  constructor(
    pc: Pick<PaperPc, 'onNotice' | 'onGoLiveAnswer'>,
    private readonly soFar: Pick<SoFar, 'wantsToBeSeen' | 'beganAt' | 'askedAt'>,
    private readonly hearing: Hearing,
    private readonly ofPlatforms: readonly PlatformNotices[] = [],
  ) {
    pc.onNotice = ({ title, body }) => {
      console.log(`the streamer is told: ${title}: ${body}`);
      for (const ofPlatform of ofPlatforms) ofPlatform.take(title);
      this.#look();
      const isUnseen = SAYS_UNSEEN.test(`${title}: ${body}`);
      if (isUnseen || SAYS_GONE.test(title) || SAYS_LATE.test(title)) this.#toldAt = steadyNow();
      if (SAYS_LATE.test(title)) {
        if (this.#lateToldAt >= soFar.askedAt) this.#wrong ??= 'the streamer is told twice that viewers see them late';
        this.#lateToldAt = steadyNow();
      }
      if (SAYS_ENDED.test(title)) {
        this.#isGoLiveOver = true;
        this.#heardOfUntil = steadyNow();
      }
      if (isUnseen && steadyNow() - this.#perhapsUnseenAt > NOTICED_MS) this.#doubtful = { body, at: steadyNow() };
    };
    pc.onGoLiveAnswer = (answer, tookMs) => {
      this.#look();
      const pressedAt = steadyNow() - tookMs;
      if (pressedAt <= this.#heardOfUntil) return;
      this.#heardOfUntil = pressedAt;
      const isLooking = Math.min(tookMs, steadyNow() - this.#wokeAt) <= LOOKS_MS;
      this.#isGoLiveOver = recordOf(answer).ok === false && isLooking;
    };
  }

  check(): string | undefined {
    this.#look();
    const silentMs = steadyNow() - Math.max(this.#fineAt, this.soFar.askedAt) - this.hearing.delayMs();
    if (silentMs > SILENT_MS) this.#wrong ??= 'nobody sees the streamer, who hears nothing of it';
    for (const ofPlatform of this.ofPlatforms) this.#wrong ??= ofPlatform.check();
    return this.#wrong;
  }

  #look(): void {
    const now = steadyNow();
    const hasSlept = now - this.#lookedAt > STEP_MS;
    this.#lookedAt = now;
    if (hasSlept) this.#wokeAt = now;
    const isSeen = this.hearing.isSeen();
    if (hasSlept || isSeen !== true) this.#perhapsUnseenAt = now;
    if (now - this.#perhapsUnseenAt > OVER_MS) this.#unseenSince = now;
    const { body, at = now } = this.#doubtful ?? {};
    if (this.#perhapsUnseenAt >= at) this.#doubtful = undefined;
    else if (now - at > NOTICED_MS) this.#wrong ??= `viewers see the streamer, who is told: ${body}`;
    const unseenSince = this.#unseenSince - this.hearing.delayMs();
    const hasHeard = this.#isGoLiveOver || this.#toldAt >= Math.max(unseenSince, this.soFar.beganAt);
    const isAsking = this.soFar.wantsToBeSeen === true && this.hearing.isPictureHere();
    const isSilenceWrong = isSeen === false && isAsking && !hasHeard;
    if (hasSlept || !isSilenceWrong) this.#fineAt = now;
  }
}

/** Plays a clip over and over as part of the program. */
import type { FlvTag } from '../flv.ts';
import type { ProgramOutput } from '../program-output.ts';

/** How long the last frame of a clip is shown before the clip starts again. */
const FRAME_MS = 33;
/** After a longer pause, for example because the PC slept, the clip goes on where it stopped and doesn't catch up. */
const LONGEST_STALL_MS = 30_000;

export class CardLoop {
  readonly #program: ProgramOutput;
  readonly #frameMs: number;
  #clip: readonly FlvTag[] = [];
  #next = 0;
  #startedAt = 0;
  #programTime = 0;
  /** The total length of all earlier repetitions. */
  #playedMs = 0;

  constructor(program: ProgramOutput, frameMs = FRAME_MS) {
    this.#program = program;
    this.#frameMs = frameMs;
  }

  start(clip: readonly FlvTag[], now: number): void {
    this.#clip = clip;
    this.#next = 0;
    this.#startedAt = now;
    this.#programTime = this.#program.clock + 1;
    this.#playedMs = 0;
  }

  /** May only be called from `atRoundEnd`, when the old clip has just ended. */
  goOnWith(clip: readonly FlvTag[]): void {
    this.#clip = clip;
  }

  /** Each time the clip ends, `atRoundEnd` may choose another clip. Otherwise the clip starts again. */
  pump(now: number, atRoundEnd?: () => void): void {
    for (let tag; (tag = this.#clip[this.#next]);) {
      const due = this.#playedMs + tag.timestamp;
      const lateMs = now - this.#startedAt - due;
      if (lateMs < 0) return;
      if (lateMs > LONGEST_STALL_MS) this.#startedAt += lateMs;
      this.#program.sendAt(tag.kind, tag.payload, this.#programTime + due);
      this.#next++;
      if (this.#next < this.#clip.length) continue;
      this.#next = 0;
      this.#playedMs += this.#clip.reduce((latest, { timestamp }) => Math.max(latest, timestamp), 0) + this.#frameMs;
      atRoundEnd?.();
    }
  }
}

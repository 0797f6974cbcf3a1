/** The interface to the part that holds the delayed program: the switcher, or the delay stage of a plain OBS. */
import type { AppendOptions, AppendReply, DelayReply, DelayState, DelayVerdict } from '#shared/irl/delay/delay-pipe.ts';
import type { FlvTag } from '#shared/irl/flv.ts';
import type { CompositeCanvas } from '#shared/irl/source-switcher.ts';
import type { DiskDelaySpool } from './disk-spool.ts';

export interface DelayHost {
  /** There is a picture that can be delayed. */
  readonly hostsDelay: boolean;
  /** The program's bitrate, once it has been measured. */
  readonly programKbps: number | undefined;
  /** The program's pictures per second, if its encoder reports them. */
  readonly programFps: number | undefined;
  /** The card that the app ships, as a file. */
  readonly builtInCardPath: string;
  lockedCanvas(): CompositeCanvas | null;
  readonly delaySpool: DiskDelaySpool | undefined;
  setDelay(sec: number, options?: { jumpCutConfirmed?: boolean }): DelayVerdict;
  delayState(): DelayState;
  drainDelay(): DelayReply;
  cutDelay(): DelayReply;
  delayActive(): boolean;
  /** While `isHeldBack`, viewers get nothing of the program. Afterwards the program goes on from a key frame. */
  holdBack(isHeldBack: boolean): void;
  /** Resolves when the card in the size of the program is ready, or could not be made. */
  cardFits(): Promise<void>;
  setDelayCardTags(tags: readonly FlvTag[]): DelayReply;
  setDelayCountdownTags(tags: readonly FlvTag[]): DelayReply;
  appendDelayCardTags(tags: readonly FlvTag[], options?: AppendOptions): AppendReply;
}

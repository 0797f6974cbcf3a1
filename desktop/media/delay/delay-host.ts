/**
 * Describes what the app's two delays have in common. One delays the switcher's program, and the other delays the
 * stream of the streamer's OBS when OBS goes on air without the switcher.
 */
import type { AppendOptions, AppendReply, DelayReply, DelayState, DelayVerdict } from '#shared/irl/delay/delay-pipe.ts';
import type { FlvTag } from '#shared/irl/flv.ts';
import type { CompositeCanvas } from '#shared/irl/source-switcher.ts';
import type { DiskDelaySpool } from './disk-spool.ts';

export interface DelayHost {
  /** Whether there is a program with a picture that can be delayed. */
  readonly hostsDelay: boolean;
  /** The program's bitrate in kbit/s. Undefined until the bitrate has been measured. */
  readonly programKbps: number | undefined;
  /** The program's pictures per second. Undefined if the program's encoder doesn't tell them. */
  readonly programFps: number | undefined;
  /** The file with the card that comes with the app. */
  readonly builtInCardPath: string;
  lockedCanvas(): CompositeCanvas | null;
  readonly delaySpool: DiskDelaySpool | undefined;
  setDelay(sec: number, options?: { jumpCutConfirmed?: boolean }): DelayVerdict;
  delayState(): DelayState;
  drainDelay(): DelayReply;
  cutDelay(): DelayReply;
  delayActive(): boolean;
  /**
   * Drops the incoming program while `isHeldBack` is true. Viewers never see the dropped part, and get the program
   * again from its next key frame on.
   */
  holdBack(isHeldBack: boolean): void;
  /** Resolves when the card exists in the size of the program, or could not be made. */
  cardFits(): Promise<void>;
  setDelayCardTags(tags: readonly FlvTag[]): DelayReply;
  setDelayCountdownTags(tags: readonly FlvTag[]): DelayReply;
  appendDelayCardTags(tags: readonly FlvTag[], options?: AppendOptions): AppendReply;
}

/** What the app's two delays have in common: one is for the switcher's program, the other for a plain program. */
import type { AppendOptions, AppendReply, DelayReply, DelayState, DelayVerdict } from '#shared/irl/delay/delay-pipe.ts';
import type { FlvTag } from '#shared/irl/flv.ts';
import type { CompositeCanvas } from '#shared/irl/source-switcher.ts';
import type { DiskDelaySpool } from './disk-spool.ts';

export interface DelayHost {
  /** Whether there is a program with a picture that can be delayed. */
  readonly hostsDelay: boolean;
  /** Undefined until the bitrate has been measured. */
  readonly programKbps: number | undefined;
  /** Undefined if the program's encoder doesn't tell the frame rate. */
  readonly programFps: number | undefined;
  readonly builtInCardPath: string;
  lockedCanvas(): CompositeCanvas | null;
  readonly delaySpool: DiskDelaySpool | undefined;
  setDelay(sec: number, options?: { jumpCutConfirmed?: boolean }): DelayVerdict;
  delayState(): DelayState;
  drainDelay(): DelayReply;
  cutDelay(): DelayReply;
  delayActive(): boolean;
  /** While `isHeldBack` is true, the program is dropped. Viewers then get it again from its next key frame on. */
  holdBack(isHeldBack: boolean): void;
  /** Resolves when the card exists in the size of the program, or could not be made. */
  cardFits(): Promise<void>;
  /** An empty list brings back the card that comes with the app. */
  setDelayCardTags(tags: readonly FlvTag[]): DelayReply;
  setDelayCountdownTags(tags: readonly FlvTag[]): DelayReply;
  appendDelayCardTags(tags: readonly FlvTag[], options?: AppendOptions): AppendReply;
}

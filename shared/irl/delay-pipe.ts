export type DelayPhase = 'off' | 'building' | 'live' | 'draining' | 'cutting';

/** What the delay is doing now, as the streamer's pages show it. */
export interface DelayState {
  /** How late the viewers see the program. */
  readonly activeSec: number;
  readonly targetSec: number;
  readonly phase: DelayPhase;
  /** Until the card gives way to the delayed program. */
  readonly resumeInSec: number;
  readonly host: 'desktop' | 'pod' | 'none';
  readonly maxSec: number;
  readonly bufferedBytes: number;
  /** The part of the delay that a dropout has used up. */
  readonly absorbedSec: number;
  readonly countdownOnAir: boolean;
  /** Empty while the delay can be used. */
  readonly unavailableReason: string;
}

/** The answer to a request for another delay. */
export interface DelayVerdict {
  readonly ok: boolean;
  /** The accepted target, or on a refusal the one in force. */
  readonly targetSec: number;
  /** More was asked for than the longest delay. */
  readonly clamped: boolean;
  readonly reason: string;
  /** For the streamer, where the reason alone doesn't tell what to do. */
  readonly message?: string;
}

/** A place the program is sent to: how the service lists it, and what the fan-out adds to it. */
import type { AudioPlan } from '../audio/audio-plan.ts';

/** A row of the service's destination list. Fields beyond these are carried along untouched. */
export interface DestinationRecord {
  readonly id: string | number;
  readonly isEnabled?: boolean;
  /** "twitch", "youtube", "kick", "tiktok" or "custom"; "cloud-relay" for the forward to the relay. */
  readonly platform?: string;
  readonly label?: string;
  /** None and "landscape" both mean the main canvas. */
  readonly canvasId?: string | null;
  /** "WxH"; none follows the canvas. */
  readonly resolution?: string | null;
  /** The platform lets this account send 1440p. */
  readonly hiResApproved?: boolean | null;
  readonly hi_res_approved?: boolean | null;
  readonly videoCodec?: string | null;
  readonly video_codec?: string | null;
  readonly bitrateKbps?: number | null;
  readonly bitrate_kbps?: number | null;
  readonly fps?: number | null;
}

/** Where to publish and with which key. `streamKey` is a credential: never log or show it. */
export interface DestinationKey {
  readonly serverUrl: string;
  readonly streamKey: string;
}

/** A destination ready to be sent to. */
export interface ResolvedDestination extends DestinationRecord {
  readonly resolvedKey: DestinationKey;
  readonly audioPlan?: AudioPlan;
  /** The local copy in this destination's own size or codec; none reads the program itself. */
  readonly renditionSourceUrl?: string | null;
}

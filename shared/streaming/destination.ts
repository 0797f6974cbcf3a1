/** A destination as the service lists it, and as the app completes it for sending. */
import type { AudioPlan } from '../audio/audio-matrix.ts';
import { filledText, isDeeperThan, isRecord, listOf } from '../outside-data.ts';

/** A row of the service's destination list. Fields beyond these are carried along untouched. */
export interface DestinationRecord extends PictureWishes {
  readonly id: string | number;
  readonly isEnabled?: boolean;
  /** "twitch", "youtube", "kick", "tiktok" or "custom"; "cloud-relay" for the forward to the relay. */
  readonly platform?: string;
  readonly label?: string;
  /** No value and "landscape" both mean the main canvas. */
  readonly canvasId?: string | null;
}

/** The picture a destination asks for, as the service wrote it: each value is checked only where it is used. */
interface PictureWishes {
  /** "WxH"; the canvas's size when absent. */
  readonly resolution?: unknown;
  /** Whether the platform lets this account send 1440p. */
  readonly hiResApproved?: unknown;
  readonly hi_res_approved?: unknown;
  readonly videoCodec?: unknown;
  readonly video_codec?: unknown;
  readonly bitrateKbps?: unknown;
  readonly bitrate_kbps?: unknown;
  readonly fps?: unknown;
}

/** Where to publish and with which key. `streamKey` is a credential: never log or show it. */
export interface DestinationKey {
  readonly serverUrl: string;
  readonly streamKey: string;
}

/** The service's answer to a question for the destination list, or for one destination's key; null is a refusal. */
export type DestinationAnswer = DestinationRecord[] | DestinationKey | null;

/** A destination ready to be sent to. */
export interface ResolvedDestination extends DestinationRecord {
  readonly resolvedKey: DestinationKey;
  readonly audioPlan?: AudioPlan;
  /**
   * The local publish in this destination's own size or codec. When absent, the destination gets the program itself.
   */
  readonly renditionSourceUrl?: string;
}

/** More levels of nesting than any real row has. A value with thousands of levels can't be sent to another process. */
const MOST_LEVELS = 100;

/** Reads the service's destination list. A row without an id is left out, since nobody can ask for its key. */
export function parseDestinations(list: unknown): DestinationRecord[] {
  return listOf(list).flatMap((row) => {
    if (!isRecord(row) || !isDestinationId(row.id)) return [];
    const sendable = Object.entries(row).filter(([, value]) => !isDeeperThan(MOST_LEVELS, value));
    return {
      ...Object.fromEntries(sendable),
      id: row.id,
      isEnabled: row.isEnabled === true,
      platform: filledText(row.platform) ?? '',
      label: filledText(row.label) ?? '',
      canvasId: filledText(row.canvasId) ?? null,
    };
  });
}

function isDestinationId(id: unknown): id is string | number {
  return typeof id === 'number' || Boolean(filledText(id));
}

/**
 * Null unless both parts are there, since publishing needs both. Blanks that were pasted with them are removed, since
 * platforms refuse them.
 */
export function parseDestinationKey(answer: unknown): DestinationKey | null {
  if (!isRecord(answer)) return null;
  const serverUrl = filledText(answer.serverUrl)?.trim();
  const streamKey = filledText(answer.streamKey)?.trim();
  return serverUrl && streamKey ? { serverUrl, streamKey } : null;
}

/** A destination, first as the service lists it, and then as the app needs it for sending. */
import type { AudioPlan } from '../audio/audio-matrix.ts';
import { filledText, isDeeperThan, isRecord, listOf } from '../outside-data.ts';

/** The service's list may contain further fields, which are kept unchanged. */
export interface DestinationRecord extends PictureWishes {
  readonly id: string | number;
  readonly isEnabled?: boolean;
  /** "twitch", "youtube", "kick", "tiktok" or "custom". The relay is called "cloud-relay". */
  readonly platform?: string;
  readonly label?: string;
  /** The picture format. Without a value, or with "landscape", the destination gets the main picture. */
  readonly canvasId?: string | null;
}

/** These values are as the service sent them, and each is checked only where it is used. */
interface PictureWishes {
  /** Such as "1280x720". Without a value, the destination gets the full size. */
  readonly resolution?: unknown;
  /** Whether the platform lets this account send a picture in 1440p. */
  readonly hiResApproved?: unknown;
  readonly hi_res_approved?: unknown;
  readonly videoCodec?: unknown;
  readonly video_codec?: unknown;
  readonly bitrateKbps?: unknown;
  readonly bitrate_kbps?: unknown;
  readonly fps?: unknown;
}

/** The key is secret: it must never be logged or shown. */
export interface DestinationKey {
  readonly serverUrl: string;
  readonly streamKey: string;
}

/** The list of destinations or the key of one, depending on the question. Null if the service refuses to answer. */
export type DestinationAnswer = DestinationRecord[] | DestinationKey | null;

export interface ResolvedDestination extends DestinationRecord {
  readonly resolvedKey: DestinationKey;
  readonly audioPlan?: AudioPlan;
  /**
   * The local address of a copy of the program in the size or codec that this destination needs. Without it, the
   * destination gets the program itself.
   */
  readonly renditionSourceUrl?: string;
}

/** Real values have far fewer levels, and a value with thousands of levels can't be sent to another process. */
const MOST_LEVELS = 100;

/** Leaves out a destination without an id, because the app could not ask for its key. */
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

/** Null if the address or the key is missing. */
export function parseDestinationKey(answer: unknown): DestinationKey | null {
  if (!isRecord(answer)) return null;
  const serverUrl = filledText(answer.serverUrl)?.trim();
  const streamKey = filledText(answer.streamKey)?.trim();
  return serverUrl && streamKey ? { serverUrl: correctedAddress(serverUrl, streamKey), streamKey } : null;
}

/**
 * Corrects what streamers often paste or type. The address must not end with the stream key, because the app itself
 * adds the key for ffmpeg, nor with the "{stream_key}" of Twitch's list of servers. Phones begin a text with a capital
 * letter, and ffmpeg doesn't know "Rtmp".
 */
function correctedAddress(serverUrl: string, streamKey: string): string {
  const address = serverUrl.replace(/^rtmp[a-z]*:/i, (protocol) => protocol.toLowerCase());
  const [, server, end] = /^(rtmps?:\/\/[^/]+\/[^/]+)\/(.+?)\/*$/.exec(address) ?? [];
  return server && (end === streamKey || end === '{stream_key}') ? server : address;
}

/** Turns what the media-session helper reports about players into the records that the rest of the app uses. */
import type {
  LocalMediaSessionRow,
  LocalMediaSnapshot,
  MediaCapabilities,
  MediaStatus,
} from '#protocol/local-media.ts';
import { asText, filledText, finiteNumber, recordOf } from '#shared/outside-data.ts';
import { humanizeAppId } from './app-name.ts';

/** The largest cover that the service gets, in characters of Base64. */
const ART_MAX_BASE64 = 100 * 1024;
/** The largest cover that the helper may send, so that its Base64 text stays below ART_MAX_BASE64. */
export const ART_MAX_BYTES = 72 * 1024;

const STATUSES: readonly MediaStatus[] = ['closed', 'opened', 'changing', 'stopped', 'playing', 'paused'];

/** A word that only a newer Windows knows reads as "unknown". */
export function normalizeStatus(value: unknown): MediaStatus {
  const word = textOf(value).trim().toLowerCase();
  return STATUSES.find((status) => status === word) ?? 'unknown';
}

/** PowerShell may write a list with a single entry as the entry itself. */
export function asArray(value: unknown): readonly unknown[] {
  if (value == null) return [];
  return Array.isArray(value) ? value : [value];
}

/** The players of a poll, or of the answer to "sessions". */
export function shapeSessions(frame: unknown): LocalMediaSessionRow[] {
  const { sessions, currentId } = recordOf(frame);
  const rows = new Map<string, LocalMediaSessionRow>();
  for (const session of asArray(sessions)) {
    const { id: rawId, status, can } = recordOf(session);
    const id = textOf(rawId).trim();
    // A player without an id can't be addressed, and a player with two sessions is listed once.
    if (!id || rows.has(id)) continue;
    rows.set(id, {
      id,
      appName: humanizeAppId(id),
      status: normalizeStatus(status),
      isCurrent: id === currentId,
      can: capabilities(can),
    });
  }
  return [...rows.values()];
}

/** `playedUntilMs` is the present time by the PC's clock as it was set when the player told its position. */
export function shapeSnapshot(raw: unknown, nowMs: number, playedUntilMs = nowMs): LocalMediaSnapshot | null {
  const snap = recordOf(raw);
  const sessionId = textOf(snap.id).trim();
  if (!sessionId) return null;
  const status = normalizeStatus(snap.status);
  const position = finiteNumber(snap.position) ?? -1;
  const duration = finiteNumber(snap.duration) ?? 0;
  const toldAt = finiteNumber(snap.positionAt) ?? 0;
  const playedMs = status === 'playing' && toldAt > 0 ? playedUntilMs - toldAt : 0;
  return {
    sessionId,
    appName: humanizeAppId(sessionId),
    status,
    title: textOf(snap.title),
    artist: textOf(snap.artist),
    album: textOf(snap.album),
    hasArt: Boolean(snap.hasArt),
    position: position >= 0 ? movedOn(position, playedMs, duration) : null,
    duration: duration > 0 ? duration : null,
    can: capabilities(snap.can),
    updatedAt: nowMs,
  };
}

/**
 * Adds the time since the player told its position: many players tell it only on play, pause and seek. If the result is
 * past the song's end, that time belongs to an earlier song and isn't added.
 */
function movedOn(position: number, playedMs: number, duration: number): number {
  const moved = position + Math.max(0, playedMs) / 1000;
  return duration > 0 && moved > duration ? position : moved;
}

export interface Artwork {
  readonly artBase64: string;
  readonly artMime: string;
}

/** Null if the player has sent no cover, or a cover that is too large. */
export function shapeArt(reply: unknown): Artwork | null {
  const { b64, mime } = recordOf(reply);
  const artBase64 = filledText(b64)?.trim();
  if (!artBase64 || artBase64.length > ART_MAX_BASE64) return null;
  const type = textOf(mime).toLowerCase();
  return { artBase64, artMime: /^image\/(?:png|jpeg|gif|webp|bmp)$/.test(type) ? type : 'image/png' };
}

function capabilities(value: unknown): MediaCapabilities {
  const { play, pause, next, previous, seek } = recordOf(value);
  return {
    play: Boolean(play),
    pause: Boolean(pause),
    next: Boolean(next),
    previous: Boolean(previous),
    seek: Boolean(seek),
  };
}

function textOf(value: unknown): string {
  return value == null ? '' : asText(value);
}

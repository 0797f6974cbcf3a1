/** Turns what the helper program reports about music players into the records that the rest of the app uses. */
import type {
  LocalMediaSessionRow,
  LocalMediaSnapshot,
  MediaCapabilities,
  MediaStatus,
} from '#protocol/local-media.ts';
import { asText, filledText, finiteNumber, recordOf } from '#shared/outside-data.ts';
import { humanizeAppId } from './app-name.ts';

/** The largest cover that the app sends to the service, in characters. */
const ART_MAX_BASE64 = 100 * 1024;
/** The largest cover that the helper program may send. Its Base64 text is shorter than ART_MAX_BASE64. */
export const ART_MAX_BYTES = 72 * 1024;

const STATUSES: readonly MediaStatus[] = ['closed', 'opened', 'changing', 'stopped', 'playing', 'paused'];

/** A newer Windows may use unknown words. */
export function normalizeStatus(value: unknown): MediaStatus {
  const word = textOf(value).trim().toLowerCase();
  return STATUSES.find((status) => status === word) ?? 'unknown';
}

/** PowerShell may write a list with a single entry as the entry itself. */
export function asArray(value: unknown): readonly unknown[] {
  if (value == null) return [];
  return Array.isArray(value) ? value : [value];
}

export function shapeSessions(frame: unknown): LocalMediaSessionRow[] {
  const { sessions, currentId } = recordOf(frame);
  const rows = new Map<string, LocalMediaSessionRow>();
  for (const session of asArray(sessions)) {
    const { id: rawId, status, can } = recordOf(session);
    const id = textOf(rawId).trim();
    // A player without an id can't be controlled, and Windows may list a player twice.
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

/** `playedUntilMs` is the present time, like `nowMs`, but ignores any change of the PC's clock during the song. */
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

/** Adds the time since the player reported its position, unless the sum is past the song's end. */
function movedOn(position: number, playedMs: number, duration: number): number {
  const moved = position + Math.max(0, playedMs) / 1000;
  return duration > 0 && moved > duration ? position : moved;
}

export interface Artwork {
  readonly artBase64: string;
  readonly artMime: string;
}

/** Null if there is no cover, or if the cover is too large. */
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

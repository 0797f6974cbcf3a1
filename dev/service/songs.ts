/** Stands in for the service's queue of viewers' song requests. No song starts while the app holds the queue. */
import { isCount, recordOf } from '#shared/outside-data.ts';
import type { RoutedRequest } from './request.ts';

const HOLD_LASTS_MS = 20_000;

export interface SongRequest {
  readonly title: string;
  readonly seconds: number;
}

/** The times are in milliseconds since the epoch. */
export interface PlayedRequest extends SongRequest {
  readonly startedAt: number;
  readonly endsAt: number;
}

export interface Songs {
  musicSettings: Readonly<Record<string, unknown>>;
  readonly waitingRequests: SongRequest[];
  /** Oldest first. The last song may still be playing. */
  readonly playedRequests: PlayedRequest[];
  queueHeldUntil: number;
}

export const newSongs = (): Songs => ({
  musicSettings: { localMediaAck: true, localMediaMode: 'auto', localMediaPolicy: 'finish-current-first' },
  waitingRequests: [],
  playedRequests: [],
  queueHeldUntil: 0,
});

/** The stand-in has no timer, so each request about songs calls this function. */
function playNext({ waitingRequests, playedRequests, queueHeldUntil }: Songs): PlayedRequest | undefined {
  const now = Date.now();
  const last = playedRequests.at(-1);
  if (last && last.endsAt > now) return last;
  const next = queueHeldUntil > now ? undefined : waitingRequests.shift();
  if (!next) return undefined;
  const started = { ...next, startedAt: now, endsAt: now + next.seconds * 1000 };
  playedRequests.push(started);
  return started;
}

export function listSongs(songs: Songs): Response {
  const playing = playNext(songs);
  const queue = songs.waitingRequests.map(({ title }) => ({ title, status: 'queued' }));
  const nowPlaying = playing ? { id: songs.playedRequests.length, title: playing.title } : null;
  return Response.json({ settings: songs.musicSettings, nowPlaying, queue });
}

export function requestSong(songs: Songs, { body }: RoutedRequest): Response {
  const { title, seconds } = recordOf(body);
  songs.waitingRequests.push({ title: String(title), seconds: isCount(seconds) ? seconds : 30 });
  return listSongs(songs);
}

export function holdQueue(songs: Songs, { body }: RoutedRequest): Response {
  songs.queueHeldUntil = recordOf(body).hold === true ? Date.now() + HOLD_LASTS_MS : 0;
  return listSongs(songs);
}

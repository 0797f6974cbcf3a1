/**
 * The id with which an encoder connects to the relay: "zorv:<key>:<role>", followed by ":t<N>" if the encoder tells the
 * number of its audio tracks.
 */
export const STREAMID_PREFIX = 'zorv';

export interface StreamId {
  /** Secret. It tells the relay to which broadcast the stream belongs. */
  readonly key: string;
  readonly role: string;
  readonly audioTracks?: number;
}

/** Null if the id is malformed. The relay then refuses the stream. */
export function classifyStreamId(streamid: unknown): StreamId | null {
  if (typeof streamid !== 'string') return null;
  const [prefix, key, role, tracks, ...rest] = streamid.trim().split(':');
  if (prefix !== STREAMID_PREFIX || !key || !role || rest.length > 0) return null;
  if (tracks === undefined) return { key, role };
  return /^t[1-9]$/.test(tracks) ? { key, role, audioTracks: Number(tracks[1]) } : null;
}

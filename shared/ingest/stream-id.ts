/**
 * The id of a publish to the relay, the same over every transport: "zorv:<key>:<role>", with ":t<N>" when it
 * declares how many audio tracks follow.
 */
export const STREAMID_PREFIX = 'zorv';

export interface StreamId {
  /** The secret key of the relay session. An RTMP publish carries the same key. */
  readonly key: string;
  readonly role: string;
  readonly audioTracks?: number;
}

/** Null if the id is malformed. The caller then refuses the publish. */
export function classifyStreamId(streamid: unknown): StreamId | null {
  if (typeof streamid !== 'string') return null;
  const [prefix, key, role, tracks, ...rest] = streamid.trim().split(':');
  if (prefix !== STREAMID_PREFIX || !key || !role || rest.length > 0) return null;
  if (tracks === undefined) return { key, role };
  return /^t[1-9]$/.test(tracks) ? { key, role, audioTracks: Number(tracks[1]) } : null;
}

/** The records in which the app describes the music players on this PC. */

export type MediaStatus = 'closed' | 'opened' | 'changing' | 'stopped' | 'playing' | 'paused' | 'unknown';

/** Tells which buttons of a music player the app can press. */
export interface MediaCapabilities {
  readonly play: boolean;
  readonly pause: boolean;
  readonly next: boolean;
  readonly previous: boolean;
  readonly seek: boolean;
}

/** One music player in the list from which the streamer picks. */
export interface LocalMediaSessionRow {
  /** The id by which Windows knows this music player. */
  readonly id: string;
  readonly appName: string;
  readonly status: MediaStatus;
  /** Whether Windows takes this player for the current one, which the user most likely wants to control. */
  readonly isCurrent: boolean;
  readonly can: MediaCapabilities;
}

/** The track that a music player plays, and how far it has played. */
export interface LocalMediaSnapshot {
  readonly sessionId: string;
  readonly appName: string;
  readonly status: MediaStatus;
  /** The track's title. Title, artist and album are empty if the player doesn't tell them. */
  readonly title: string;
  readonly artist: string;
  readonly album: string;
  /** Whether the track has a cover picture. The picture itself must be asked for separately. */
  readonly hasArt: boolean;
  /** How far the track has played, in seconds. Null if the player doesn't tell. */
  readonly position: number | null;
  /** The length of the track in seconds. Null if it is unknown, for example for a live stream. */
  readonly duration: number | null;
  readonly can: MediaCapabilities;
  /** The time at which `position` was measured, in milliseconds since 1970. */
  readonly updatedAt: number;
  readonly artBase64?: string;
  readonly artMime?: string;
}

/** Tells pages what has changed in the music players. `ts` is the time of the change, in milliseconds since 1970. */
export type LocalMediaEvent = { readonly ts: number } & (
  | {
      readonly type: 'sessions-change';
      readonly sessions: readonly LocalMediaSessionRow[];
      /** The id of the player that Windows calls current. Empty if there is none. */
      readonly currentId: string;
    }
  | {
      readonly type: 'track-change';
      /** The new track, or null if the player that the app watches has closed. */
      readonly snapshot: LocalMediaSnapshot | null;
    }
  | {
      readonly type: 'status-change';
      readonly status: MediaStatus;
      readonly previous: MediaStatus | null;
      readonly snapshot: LocalMediaSnapshot;
    }
  | ({ readonly type: 'timeline' } & Pick<LocalMediaSnapshot, 'sessionId' | 'position' | 'duration' | 'status'>)
);

export interface MediaHelperStatus {
  readonly running: boolean;
  /** Whether the helper program that controls the music players can reach them through Windows. */
  readonly ready: boolean;
  /** The id of the player that the app watches. Empty if the app watches the player that Windows calls current. */
  readonly watching: string;
  /** The last error of the helper program that controls the music players. Empty if all is well. */
  readonly lastError: string;
  /** How many times the app has restarted the helper program for the music players since that program last worked. */
  readonly attempt: number;
}

export interface LocalMediaStatus extends Omit<MediaHelperStatus, 'attempt'> {
  readonly supported: boolean;
  readonly platform: string;
  readonly duckingSupported: boolean;
  readonly attempt?: number;
}

/** Whether the app tells the service what a music player plays, and the id of this player. */
export interface NowPlayingPush {
  readonly enabled: boolean;
  readonly sessionId: string;
}

/** What happens to the streamer's own music when a song plays that viewers have requested. */
export type MediaPolicy = 'finish-current-first' | 'duck' | 'pause-immediately' | 'manual';

/** What plays when no song requested by viewers is left: a playlist, or the streamer's own music player. */
export type MusicBackup = 'playlist' | 'local-media';

export interface MediaPolicyState {
  /**
   * Whether the app is set to pause the streamer's music player, or to make it quieter, whenever a song requested by
   * viewers plays.
   */
  readonly armed: boolean;
  readonly policy: MediaPolicy;
  readonly sessionId: string;
  /** Whether the app has asked the service to wait before it plays the next song that viewers have requested. */
  readonly holding: boolean;
  /** Whether song requests of viewers now have priority over the streamer's own music. */
  readonly yielded: boolean;
  readonly ducked: boolean;
  /** Whether the music player gets paused because the app can't make it quieter. */
  readonly duckDegraded: boolean;
  readonly queued: number;
  readonly queuePlaying: boolean;
  readonly backupMode: MusicBackup;
  readonly resumesLocalOnDrain: boolean;
  /**
   * Why viewers' song requests wait. "waiting-for-boundary": the streamer's own song must end first. "unbounded": that
   * song must end first, but its length is unknown. "idle": a request would have to wait, but there is none. Empty:
   * requests don't wait.
   */
  readonly holdReason: '' | 'idle' | 'unbounded' | 'waiting-for-boundary';
  /** The time until the song in the streamer's own player ends, in milliseconds. Null if it is unknown. */
  readonly remainingMs: number | null;
}

/**
 * Tells pages whether the streamer's music player is paused or quieter now because of a song request, and which
 * settings the streamer has chosen for song requests.
 */
export interface MediaPolicyView extends MediaPolicyState {
  readonly mode: 'auto' | 'manual';
  /** Whether the streamer has agreed that the app may control their music player. */
  readonly ack: boolean;
  readonly autoTarget: string;
}

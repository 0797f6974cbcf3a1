/** The music players on this PC, as the app describes them to pages. */

export type MediaStatus = 'closed' | 'opened' | 'changing' | 'stopped' | 'playing' | 'paused' | 'unknown';

/** The buttons of a music player that the app can press. */
export interface MediaCapabilities {
  readonly play: boolean;
  readonly pause: boolean;
  readonly next: boolean;
  readonly previous: boolean;
  readonly seek: boolean;
}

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
  /** Title, artist and album are empty if the player doesn't tell them. */
  readonly title: string;
  readonly artist: string;
  readonly album: string;
  /** Whether the track has a cover picture, which must be asked for separately. */
  readonly hasArt: boolean;
  /** In seconds. Null if the player doesn't tell how far the track has played. */
  readonly position: number | null;
  /** In seconds. Null if it is unknown, for example for a live stream. */
  readonly duration: number | null;
  readonly can: MediaCapabilities;
  /** When `position` was measured, in milliseconds since 1970. */
  readonly updatedAt: number;
  readonly artBase64?: string;
  readonly artMime?: string;
}

/** `ts` is the time of the change, in milliseconds since 1970. */
export type LocalMediaEvent = { readonly ts: number } & (
  | {
      readonly type: 'sessions-change';
      readonly sessions: readonly LocalMediaSessionRow[];
      /** The player that Windows calls current. Empty if there is none. */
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
  /** The id of the player that the app watches. Empty if that is the player that Windows calls current. */
  readonly watching: string;
  /** The last error of the helper program. Empty if all is well. */
  readonly lastError: string;
  /** How many times the app has restarted the helper program since it last worked. */
  readonly attempt: number;
}

export interface LocalMediaStatus extends Omit<MediaHelperStatus, 'attempt'> {
  readonly supported: boolean;
  readonly platform: string;
  readonly duckingSupported: boolean;
  readonly attempt?: number;
}

/** Whether the app tells the service what this player plays. */
export interface NowPlayingPush {
  readonly enabled: boolean;
  readonly sessionId: string;
}

/** What happens to the streamer's own music when a song plays that viewers have requested. */
export type MediaPolicy = 'finish-current-first' | 'duck' | 'pause-immediately' | 'manual';

/** What plays when no song requested by viewers is left: a playlist, or the streamer's own music player. */
export type MusicBackup = 'playlist' | 'local-media';

export interface MediaPolicyState {
  /** Whether songs requested by viewers pause the streamer's music player, or make it quieter. */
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
  /** The time until the song in the streamer's own player ends. Null if it is unknown. */
  readonly remainingMs: number | null;
}

/** What song requests do to the streamer's music player now, and the streamer's settings for them. */
export interface MediaPolicyView extends MediaPolicyState {
  readonly mode: 'auto' | 'manual';
  /** Whether the streamer has agreed that the app may control their music player. */
  readonly ack: boolean;
  readonly autoTarget: string;
}

/** Records about the media players on this PC, for pages and for the features that follow the streamer's music. */

export type MediaStatus = 'closed' | 'opened' | 'changing' | 'stopped' | 'playing' | 'paused' | 'unknown';

/** The controls that a player offers to other programs. */
export interface MediaCapabilities {
  readonly play: boolean;
  readonly pause: boolean;
  readonly next: boolean;
  readonly previous: boolean;
  readonly seek: boolean;
}

/** One line of the list that the streamer picks a player from. */
export interface LocalMediaSessionRow {
  /** The player's application id, as Windows knows it. */
  readonly id: string;
  readonly appName: string;
  readonly status: MediaStatus;
  /** Windows calls this player current. */
  readonly isCurrent: boolean;
  readonly can: MediaCapabilities;
}

/** The track in a player, and how far it has played. */
export interface LocalMediaSnapshot {
  readonly sessionId: string;
  readonly appName: string;
  readonly status: MediaStatus;
  /** Title, artist and album are empty when the player doesn't tell them. */
  readonly title: string;
  readonly artist: string;
  readonly album: string;
  /** There is a cover; its bytes are asked for separately. */
  readonly hasArt: boolean;
  /** Seconds; null when the player doesn't tell. */
  readonly position: number | null;
  /** Seconds; null for a live stream. */
  readonly duration: number | null;
  readonly can: MediaCapabilities;
  /** When `position` was right, in milliseconds since the epoch. */
  readonly updatedAt: number;
  readonly artBase64?: string;
  readonly artMime?: string;
}

/** `ts` is in milliseconds since the epoch. */
export type LocalMediaEvent = { readonly ts: number } & (
  | {
      readonly type: 'sessions-change';
      readonly sessions: readonly LocalMediaSessionRow[];
      /** Empty when Windows calls no player current. */
      readonly currentId: string;
    }
  | {
      readonly type: 'track-change';
      /** Null when the watched player is gone. */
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
  /** The helper program can reach Windows' media sessions. */
  readonly ready: boolean;
  /** The watched player; empty for the player that Windows calls current. */
  readonly watching: string;
  /** Empty while all is well. */
  readonly lastError: string;
  /** Restarts of the helper program since it was last ready. */
  readonly attempt: number;
}

export interface LocalMediaStatus extends Omit<MediaHelperStatus, 'attempt'> {
  readonly supported: boolean;
  readonly platform: string;
  readonly duckingSupported: boolean;
  readonly attempt?: number;
}

/** Whether the app tells the service which track plays in the player `sessionId`. */
export interface NowPlayingPush {
  readonly enabled: boolean;
  readonly sessionId: string;
}

/** How the streamer's music gives way to viewers' song requests. */
export type MediaPolicy = 'finish-current-first' | 'duck' | 'pause-immediately' | 'manual';

/** The music that plays when no song request is left. */
export type MusicBackup = 'playlist' | 'local-media';

export interface MediaPolicyState {
  /** The app pauses the chosen player, or makes it quieter, whenever viewers' song requests play. */
  readonly armed: boolean;
  readonly policy: MediaPolicy;
  readonly sessionId: string;
  /** The app has told the service to wait with song requests. */
  readonly holding: boolean;
  /** The player's music has given way to song requests. */
  readonly yielded: boolean;
  readonly ducked: boolean;
  /** The player can't be made quieter, so it is paused. */
  readonly duckDegraded: boolean;
  readonly queued: number;
  readonly queuePlaying: boolean;
  readonly backupMode: MusicBackup;
  readonly resumesLocalOnDrain: boolean;
  /** Why song requests are held back. "unbounded": the player's song has no known end. */
  readonly holdReason: '' | 'idle' | 'unbounded' | 'waiting-for-boundary';
  /** Time until the player's song ends; null when that is unknown. */
  readonly remainingMs: number | null;
}

/** The state with the settings that led to it, for pages. */
export interface MediaPolicyView extends MediaPolicyState {
  readonly mode: 'auto' | 'manual';
  /** The streamer has accepted the feature. */
  readonly ack: boolean;
  readonly autoTarget: string;
}

/** What the app tells of the media players on this PC: to pages, and among the parts that follow the streamer's music. */

export type MediaStatus = 'closed' | 'opened' | 'changing' | 'stopped' | 'playing' | 'paused' | 'unknown';

/** What the player lets others do. */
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
  /** Windows calls this one current. */
  readonly isCurrent: boolean;
  readonly can: MediaCapabilities;
}

/** What one player plays. */
export interface LocalMediaSnapshot {
  readonly sessionId: string;
  readonly appName: string;
  readonly status: MediaStatus;
  /** Empty when the player gives none; so are artist and album. */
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
  /** It has told that it reaches Windows' media sessions. */
  readonly ready: boolean;
  /** The watched player; empty for the one that Windows calls current. */
  readonly watching: string;
  /** Empty while all is well. */
  readonly lastError: string;
  /** Restarts since it was last ready. */
  readonly attempt: number;
}

export interface LocalMediaStatus extends Omit<MediaHelperStatus, 'attempt'> {
  readonly supported: boolean;
  readonly platform: string;
  readonly duckingSupported: boolean;
  readonly attempt?: number;
}

/** Whether the service is told what plays, and of which player. */
export interface NowPlayingPush {
  readonly enabled: boolean;
  readonly sessionId: string;
}

/** How the streamer's music gives way to viewers' song requests. */
export type MediaPolicy = 'finish-current-first' | 'duck' | 'pause-immediately' | 'manual';

/** What fills the silence when no request is left. */
export type MusicBackup = 'playlist' | 'local-media';

export interface MediaPolicyState {
  /** A player is followed, and its music gives way. */
  readonly armed: boolean;
  readonly policy: MediaPolicy;
  readonly sessionId: string;
  /** The service starts no request. */
  readonly holding: boolean;
  /** The requests have the speakers. */
  readonly yielded: boolean;
  readonly ducked: boolean;
  /** The player can't be made quieter, so it is paused. */
  readonly duckDegraded: boolean;
  readonly queued: number;
  readonly queuePlaying: boolean;
  readonly backupMode: MusicBackup;
  readonly resumesLocalOnDrain: boolean;
  /** What a held request waits for; "unbounded" when the song has no known end. */
  readonly holdReason: '' | 'idle' | 'unbounded' | 'waiting-for-boundary';
  /** Until the song ends; null when that is unknown. */
  readonly remainingMs: number | null;
}

/** As pages see it, with the settings that led to it. */
export interface MediaPolicyView extends MediaPolicyState {
  readonly mode: 'auto' | 'manual';
  /** The streamer has accepted the feature. */
  readonly ack: boolean;
  readonly autoTarget: string;
}

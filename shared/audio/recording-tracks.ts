/**
 * Keeps the streamer's music out of the recording, while viewers still hear it live. For that, OBS records a second
 * audio track without the music.
 */
import { filledText, isRecord, listOf } from '../outside-data.ts';
import { assignTracks, MAX_TRACKS, trackBit, type TrackAssignment } from './audio-matrix.ts';

export { MAX_TRACKS };

export const STREAM_TRACK = 1;
/** The track without the streamer's music. */
export const REC_TRACK = 2;

export interface RecordingTrackPlan {
  readonly splitEnabled: boolean;
  /** Whether the music is really left out, for which OBS must have a source with the name `musicSourceName`. */
  readonly applies: boolean;
  readonly streamTrack: number;
  readonly recTrack: number;
  readonly musicSourceName: string;
  readonly assignments: readonly TrackAssignment[];
}

export interface RecordingTrackWish {
  readonly musicSourceName?: unknown;
  readonly splitEnabled?: unknown;
  /** All sources of sound in OBS: names, or records with a `name`. */
  readonly sources?: unknown;
}

export function computeRecordingTracks(wish: RecordingTrackWish = {}): RecordingTrackPlan {
  const splitEnabled = Boolean(wish.splitEnabled);
  const musicSourceName = trimmed(wish.musicSourceName) ?? '';
  const names = new Set(
    listOf(wish.sources).flatMap((source) => trimmed(isRecord(source) ? source.name : source) ?? []),
  );
  const applies = splitEnabled && names.has(musicSourceName);
  const everywhere = trackBit(STREAM_TRACK) | trackBit(REC_TRACK);
  return {
    splitEnabled,
    applies,
    streamTrack: STREAM_TRACK,
    recTrack: applies ? REC_TRACK : STREAM_TRACK,
    musicSourceName,
    assignments: applies
      ? [...names].map((name) => assignTracks(name, name === musicSourceName ? trackBit(STREAM_TRACK) : everywhere))
      : [],
  };
}

function trimmed(value: unknown): string | undefined {
  return filledText(typeof value === 'string' ? value.trim() : undefined);
}

/**
 * The simple audio split: the streamer names one music source, which the live stream keeps and the
 * recording leaves out. Nothing changes but the OBS tracks that each input feeds.
 */
import { filledText, isRecord, listOf } from '../outside-data.ts';
import { assignTracks, MAX_TRACKS, trackBit, type TrackAssignment } from './audio-matrix.ts';

export { MAX_TRACKS };

export const STREAM_TRACK = 1;
/** The track that the recording captures while the split applies. */
export const REC_TRACK = 2;

export interface RecordingTrackPlan {
  readonly splitEnabled: boolean;
  /** True if the split is on and OBS has the named music source. Otherwise nothing in OBS is changed. */
  readonly applies: boolean;
  readonly streamTrack: number;
  readonly recTrack: number;
  readonly musicSourceName: string;
  readonly assignments: readonly TrackAssignment[];
}

export interface RecordingTrackWish {
  readonly musicSourceName?: unknown;
  readonly splitEnabled?: unknown;
  /** OBS's audio inputs: records with a `name`, or bare names. */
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

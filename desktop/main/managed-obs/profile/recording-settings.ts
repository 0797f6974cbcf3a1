/**
 * Makes the settings of OBS's recording output, which either records to the disk or sends audio tracks to the app. The
 * app writes these settings into OBS's profile before OBS starts, because a running OBS takes most of them only while
 * it neither streams nor records.
 */
import type { ObsTrackRouting } from '#shared/audio/audio-matrix.ts';
import { REC_TRACK, STREAM_TRACK } from '#shared/audio/recording-tracks.ts';
import {
  buildMulticastOutputParams,
  profileParameter,
  type ProfileParameter,
} from '#shared/streaming/multitrack-source.ts';
import { settingsFiles, valueIn, type IniKey } from './files.ts';

/** The streamer's choice that music is heard in the stream, but not in the recording. */
export interface AudioSplit {
  readonly enabled?: boolean | undefined;
  /**
   * The name that the input with the music had when the streamer chose it. The app may have renamed the input since.
   */
  readonly musicSource?: string | undefined;
}

/** The streamer's choices about sound. If `audioMatrix` assigns any input to audio tracks, `audioSplit` is ignored. */
export interface SoundWish {
  readonly audioSplit?: AudioSplit | undefined;
  readonly audioMatrix?: ObsTrackRouting | undefined;
}

export interface RecordingSettings {
  /**
   * Whether OBS's recording output sends all audio tracks to the app, which mixes them for each destination. If false,
   * the output records to the disk.
   */
  readonly isMulticast: boolean;
  readonly parameters: readonly ProfileParameter[];
}

const KEY_FRAME_SECONDS = 2;

/**
 * Returns the settings with which OBS's recording output applies the streamer's choices about sound, or undefined if
 * there are none. Usually the output records to the disk. Only if `multicastUrl` is given and the streamer has assigned
 * inputs to audio tracks, the output sends these tracks to `multicastUrl` instead.
 */
export function recordingSettings(
  { audioSplit, audioMatrix }: SoundWish,
  multicastUrl: string | undefined,
): RecordingSettings | undefined {
  if (hasRouting(audioMatrix)) {
    if (multicastUrl === undefined) return recordTracks(audioMatrix.streamTrack, audioMatrix.recTracksMask);
    const trackCount = matrixTrackCount(audioMatrix);
    return { isMulticast: true, parameters: buildMulticastOutputParams({ trackCount, url: multicastUrl }) };
  }
  return isAudioSplit(audioSplit) ? recordTracks(STREAM_TRACK, 2 ** (REC_TRACK - 1)) : undefined;
}

/** Returns the recording settings for an OBS that is about to start. */
export function recordingKeys(wish: SoundWish, multicastUrl: string | undefined, fps: number): IniKey[] {
  if (multicastUrl !== undefined && !isOnlyMusicSplit(wish)) {
    // The count is 1 if the streamer hasn't assigned any input to an audio track. OBS's recording output is set up all
    // the same, because the streamer may assign inputs while OBS runs.
    const trackCount = matrixTrackCount(wish.audioMatrix);
    const parameters = buildMulticastOutputParams({ trackCount, url: multicastUrl });
    return [...parameters.map(iniKey), ['AdvOut', 'FFVGOPSize', KEY_FRAME_SECONDS * fps]];
  }
  const settings = recordingSettings(wish, undefined);
  return settings ? [['AdvOut', 'RecType', 'Standard'], ...settings.parameters.map(iniKey)] : [];
}

/**
 * Returns whether the streamer has told OBS to record whenever it streams. If both settings files of OBS hold this
 * choice, `user.ini` counts, because newer versions of OBS use that file.
 */
export const recordsStreams = (baseDir: string): boolean =>
  settingsFiles(baseDir)
    .map((path) => valueIn(path, 'BasicWindow', 'RecordWhenStreaming'))
    .findLast((value) => value !== undefined) === 'true';

export const hasRouting = (matrix: ObsTrackRouting | undefined): matrix is ObsTrackRouting =>
  matrix !== undefined && matrix.inputTracks.length > 0;

export const isAudioSplit = (split: AudioSplit | undefined): boolean =>
  split?.enabled === true && Boolean(split.musicSource);

/**
 * Returns whether the streamer's only choice about sound is to keep music out of the recording. OBS's recording output
 * must then record to the disk, and can't send audio tracks to the app.
 */
export const isOnlyMusicSplit = ({ audioSplit, audioMatrix }: SoundWish): boolean =>
  isAudioSplit(audioSplit) && !hasRouting(audioMatrix);

/** Returns the number of the highest audio track of OBS on which any input is heard. */
export function matrixTrackCount(matrix: Pick<ObsTrackRouting, 'inputTracks'> | undefined): number {
  const fed = (matrix?.inputTracks ?? []).flatMap(({ inputAudioTracks }) =>
    Object.keys(inputAudioTracks).filter((track) => inputAudioTracks[track]),
  );
  return Math.max(1, ...fed.map(Number));
}

function recordTracks(streamTrack: number, recTracksMask: number): RecordingSettings {
  const parameters = [
    profileParameter('Output', 'Mode', 'Advanced'),
    profileParameter('AdvOut', 'TrackIndex', streamTrack),
    ...(recTracksMask === 0 ? [] : [profileParameter('AdvOut', 'RecTracks', recTracksMask)]),
  ];
  return { isMulticast: false, parameters };
}

const iniKey = ({ parameterCategory, parameterName, parameterValue }: ProfileParameter): IniKey => [
  parameterCategory,
  parameterName,
  parameterValue,
];

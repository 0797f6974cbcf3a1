/**
 * The settings of OBS's recording output, which either records to the disk or sends audio tracks to the app. They are
 * written before OBS starts, because a running OBS takes most of them only while it neither streams nor records.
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
  /** The name of the music's input when the streamer chose it. The app may have renamed the input since. */
  readonly musicSource?: string | undefined;
}

/** If `audioMatrix` assigns any input to audio tracks, `audioSplit` is ignored. */
export interface SoundWish {
  readonly audioSplit?: AudioSplit | undefined;
  readonly audioMatrix?: ObsTrackRouting | undefined;
}

export interface RecordingSettings {
  /** Whether the output sends all audio tracks to the app, for the mix of each destination. Otherwise it records. */
  readonly isMulticast: boolean;
  readonly parameters: readonly ProfileParameter[];
}

const KEY_FRAME_SECONDS = 2;

/**
 * Undefined if the streamer has made no choice. The output sends audio tracks only if `multicastUrl` is given and
 * inputs are assigned to tracks. Otherwise it records to the disk.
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

/** For an OBS that is about to start. */
export function recordingKeys(wish: SoundWish, multicastUrl: string | undefined, fps: number): IniKey[] {
  if (multicastUrl !== undefined && !isOnlyMusicSplit(wish)) {
    // The streamer may assign inputs to audio tracks while OBS runs, so the output is set up in any case.
    const trackCount = matrixTrackCount(wish.audioMatrix);
    const parameters = buildMulticastOutputParams({ trackCount, url: multicastUrl });
    return [...parameters.map(iniKey), ['AdvOut', 'FFVGOPSize', KEY_FRAME_SECONDS * fps]];
  }
  const settings = recordingSettings(wish, undefined);
  return settings ? [['AdvOut', 'RecType', 'Standard'], ...settings.parameters.map(iniKey)] : [];
}

/** The streamer's choice in OBS. `user.ini` counts before `global.ini`, since newer versions of OBS use `user.ini`. */
export const recordsStreams = (baseDir: string): boolean =>
  settingsFiles(baseDir)
    .map((path) => valueIn(path, 'BasicWindow', 'RecordWhenStreaming'))
    .findLast((value) => value !== undefined) === 'true';

export const hasRouting = (matrix: ObsTrackRouting | undefined): matrix is ObsTrackRouting =>
  matrix !== undefined && matrix.inputTracks.length > 0;

export const isAudioSplit = (split: AudioSplit | undefined): boolean =>
  split?.enabled === true && Boolean(split.musicSource);

/** OBS's recording output must then record to the disk, and can't send audio tracks to the app. */
export const isOnlyMusicSplit = ({ audioSplit, audioMatrix }: SoundWish): boolean =>
  isAudioSplit(audioSplit) && !hasRouting(audioMatrix);

/** The number of the highest audio track on which any input is heard. */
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

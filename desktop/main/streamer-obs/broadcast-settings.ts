/**
 * Chooses the settings that a broadcast needs in a profile of the streamer's OBS. The scenes don't change, and OBS
 * still makes recordings as the streamer has chosen.
 */
import { readIni, withoutIniSection, type Ini } from '#shared/obs-ini.ts';
import { haveSameShape } from '#shared/streaming/canvas.ts';
import { canvasOf, modeOf, OPTIMAL, streamedSize, trackBitrateKey } from './output.ts';
import { inSection, withSettings, type IniSetting } from './profile-ini.ts';
import { recordingsOfSimpleMode, type Recordings } from './recordings.ts';

export interface OutputForIni {
  readonly encoder: string;
  readonly width?: number | undefined;
  readonly height?: number | undefined;
  readonly fps?: number | undefined;
}

/**
 * Returns the text of a profile's `basic.ini` with the settings for a broadcast. The picture size and the frame rate
 * change only if they are given in `output`.
 */
export function applyOutputToIni(iniText: string, output: OutputForIni): string {
  const ini = readIni(iniText);
  // In its simple mode OBS ignores the section `AdvOut`. Old values in this section must not take effect when OBS
  // changes to the advanced mode.
  const text = modeOf(ini) === 'Advanced' ? iniText : withoutIniSection(iniText, 'AdvOut');
  return withSettings(text, settingsFor(ini, output));
}

/** Returns a function that tells which settings `applyOutputToIni` may change in the given profile. */
export function outputSettingsOf(ini: Ini): (section: string, key: string) => boolean {
  const changed = settingsFor(ini, { encoder: '', width: 1, height: 1, fps: 1 });
  const isAdvanced = modeOf(ini) === 'Advanced';
  return (section, key) =>
    (section === 'AdvOut' && !isAdvanced) || changed.some(([of, name]) => of === section && name === key);
}

/**
 * Returns the settings that recordings need when the app switches OBS from its simple mode to its advanced mode.
 * Returns undefined if OBS is in its advanced mode already.
 */
export function recordingsFor(ini: Ini, { width, height }: OutputForIni): Recordings | undefined {
  if (modeOf(ini) === 'Advanced') return undefined;
  return recordingsOfSimpleMode(ini, width && height ? { width, height } : streamedSize(ini));
}

function settingsFor(ini: Ini, output: OutputForIni): IniSetting[] {
  const trackBitrate = trackBitrateKey(ini);
  const hasTrackBitrate = modeOf(ini) === 'Advanced' && ini.get('AdvOut')?.has(trackBitrate);
  return [
    ...inSection('Output', { Mode: 'Advanced' }),
    ...inSection('AdvOut', {
      Encoder: output.encoder,
      ABitrate: OPTIMAL.audioBitrate,
      ...(hasTrackBitrate && { [trackBitrate]: OPTIMAL.audioBitrate }),
      ApplyServiceSettings: 'true',
      ...recordingsFor(ini, output)?.settings,
    }),
    ...inSection('Audio', { SampleRate: OPTIMAL.sampleRate }),
    ...inSection('Video', coloursFor(ini)),
    ...pictureSettings(ini, output),
    ...(output.fps ? inSection('Video', { FPSType: 1, FPSInt: output.fps }) : []),
  ];
}

/**
 * Returns colour settings that the encoder H.264 supports. If the profile uses ten-bit colours or HDR, OBS would refuse
 * to start an H.264 stream.
 */
function coloursFor(ini: Ini): Readonly<Record<string, string>> {
  const video = ini.get('Video');
  return {
    ...(/^(?:[IP]010|P[24]16)$/.test(video?.get('ColorFormat') ?? '') && { ColorFormat: 'NV12' }),
    ...(video?.get('ColorSpace')?.startsWith('2100') && { ColorSpace: '709' }),
  };
}

/**
 * Returns the settings with which OBS doesn't scale its streamed picture any more. Newer versions of OBS scale it
 * unless `RescaleFilter` is 0.
 */
function unscaledFor(ini: Ini): Readonly<Record<string, string | number>> {
  const advOut = ini.get('AdvOut');
  return {
    ...(advOut?.has('Rescale') && { Rescale: 'false' }),
    ...(advOut?.has('RescaleFilter') && { RescaleFilter: 0 }),
  };
}

/** Returns settings that turn off two options of OBS: HDR, and a picture size that applies only to the stream. */
export const plainPicture = (ini: Ini): IniSetting[] => [
  ...inSection('Video', coloursFor(ini)),
  ...inSection('AdvOut', unscaledFor(ini)),
];

function pictureSettings(ini: Ini, { width, height }: OutputForIni): IniSetting[] {
  if (!width || !height) return [];
  const own = canvasOf(ini);
  // If the canvas already has the wanted aspect ratio, only the streamed picture gets another size. Scenes are arranged
  // by the canvas's pixels, so a smaller canvas would cut them off.
  const keepsCanvas = own !== undefined && haveSameShape({ width: own.x, height: own.y }, { width, height });
  const streamed = streamedSize(ini);
  // The picture settings stay if the stream already has the wanted size, even if OBS records a larger picture.
  if (keepsCanvas && streamed.width === width && streamed.height === height) return [];
  const canvas = keepsCanvas ? own : { x: width, y: height };
  return [
    ...inSection('Video', { BaseCX: canvas.x, BaseCY: canvas.y, OutputCX: width, OutputCY: height }),
    ...(modeOf(ini) === 'Advanced' ? inSection('AdvOut', unscaledFor(ini)) : []),
  ];
}

/**
 * Returns the settings for OBS's video encoder, in the form of OBS's file `streamEncoder.json`. NVENC and x264 have
 * different presets and options.
 */
export function buildStreamEncoderJson(encoder: string, bitrate: number): object {
  return {
    rate_control: OPTIMAL.rateControl,
    bitrate,
    keyint_sec: OPTIMAL.keyintSec,
    bf: OPTIMAL.bframes,
    profile: OPTIMAL.profile,
    ...(/nvenc/i.test(encoder)
      ? { preset: 'p5', psycho_aq: true, lookahead: false }
      : { preset: 'veryfast', tune: '' }),
  };
}

/**
 * Translates the settings for recordings from OBS's simple output mode to its advanced mode. Otherwise, recordings
 * would become copies of the stream, lie in another folder and lack audio tracks.
 */
import type { Ini } from '#shared/obs-ini.ts';
import { encoderOfSimpleMode, usualSimpleEncoder } from './encoders.ts';
import { modeOf, OPTIMAL, type PictureSize } from './output.ts';

export interface Recordings {
  /** For the section `AdvOut` of the profile's `basic.ini`. */
  readonly settings: Readonly<Record<string, string>>;
  /** The content of the profile's `recordEncoder.json`. Missing if the recordings don't need this file. */
  readonly encoder?: object;
}

/** From the names in OBS's simple mode to the names in its advanced mode. */
const NAMES = {
  FilePath: 'RecFilePath',
  FileNameWithoutSpace: 'RecFileNameWithoutSpace',
  MuxerCustom: 'RecMuxerCustom',
  RecFormat: 'RecFormat',
  RecFormat2: 'RecFormat2',
  RecTracks: 'RecTracks',
  RecRB: 'RecRB',
  RecRBTime: 'RecRBTime',
  RecRBSize: 'RecRBSize',
};

/** How strongly the two qualities of OBS's simple mode compress recordings. A smaller number looks better. */
const QUANTIZERS: Readonly<Record<string, number>> = { Small: 23, HQ: 16 };

/** In kbit/s, for the same two qualities. Recordings that copy the stream have the stream's bitrate. */
const SOUND_BITRATE = 192;

const TRACK_BITRATES = [1, 2, 3, 4, 5, 6].map((track) => `Track${track}Bitrate`);

export function recordingsOfSimpleMode(ini: Ini, size: PictureSize): Recordings {
  const simple = ini.get('SimpleOutput');
  const kept = Object.entries(NAMES).map(([simpleName, name]) => [name, simple?.get(simpleName)] as const);
  const quality = simple?.get('RecQuality') ?? '';
  const sound = Math.max(Number(simple?.get('ABitrate')) || 0, quality in QUANTIZERS ? SOUND_BITRATE : 0);
  const settings = Object.fromEntries([
    ...kept.flatMap(([name, value]) => (value ? [[name, value]] : [])),
    ...(sound > OPTIMAL.audioBitrate ? TRACK_BITRATES.map((name) => [name, String(sound)]) : []),
  ]);
  if (quality === 'Lossless') return { settings: { ...settings, ...losslessIn(settings.RecFilePath) } };
  const quantizer = QUANTIZERS[quality];
  if (quantizer === undefined) return { settings };
  const encoder = simple?.get('RecEncoder') || usualSimpleEncoder();
  return {
    settings: { ...settings, RecEncoder: encoderOfSimpleMode(encoder) },
    encoder: constantQuality(encoder, quantizer - bonusOf(size)),
  };
}

/** What was changed in OBS's advanced mode since `before`, under the names of the simple mode. */
export function recordingsSetSince(before: Ini, now: Ini): Record<string, string> {
  if (modeOf(before) === 'Advanced') return {};
  const since = Object.entries(NAMES).flatMap(([simpleName, name]) => {
    const value = now.get('AdvOut')?.get(name);
    const known = [before.get('SimpleOutput')?.get(simpleName), before.get('AdvOut')?.get(name)];
    return value && !known.includes(value) ? [[simpleName, value]] : [];
  });
  return Object.fromEntries(since);
}

/** Small pictures are compressed less, by the same number as in OBS's simple mode. */
function bonusOf({ width = 0, height = 0 }: PictureSize): number {
  return Math.trunc((1 - Math.min(1, Math.hypot(width, height) / 2000)) * 10);
}

function constantQuality(simpleEncoder: string, quantizer: number): object {
  if (simpleEncoder === 'qsv') return { rate_control: 'ICQ', icq_quality: quantizer };
  if (/^(?:nvenc|qsv)/.test(simpleEncoder)) return { rate_control: 'CQP', cqp: quantizer };
  if (simpleEncoder.startsWith('amd')) return { rate_control: 'CQP', cqp: quantizer, preset: 'quality' };
  const x264 = { rate_control: 'CRF', crf: quantizer, profile: 'high', preset: 'veryfast' };
  return simpleEncoder === 'x264_lowcpu' ? { ...x264, crf: quantizer - 2, preset: 'ultrafast' } : x264;
}

/** OBS's advanced mode has no lossless quality, but can record with any encoder of FFmpeg. */
const losslessIn = (folder: string | undefined) => ({
  RecType: 'FFmpeg',
  FFOutputToFile: 'true',
  ...(folder && { FFFilePath: folder }),
  FFFormat: 'avi',
  FFExtension: 'avi',
  FFVEncoder: 'utvideo',
  FFAEncoder: 'pcm_s16le',
});

/** Compares the output settings of the streamer's OBS with what the fan-out needs, and writes them on request. */
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { replaceFiles } from '#platform/os/replace-file.ts';
import type { AppliedOutput, Canvas, OutputCheck } from '#protocol/bridge-records.ts';
import type { Result } from '#protocol/result.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import { patchIniKey, readIni } from '#shared/obs-ini.ts';
import { refusal } from '../bridge/answers.ts';
import { backupObsProfile, lastObsBackup, rollbackObsProfile } from './backups.ts';
import { jsonInPlaceOf } from './files.ts';
import { activeObsProfileDir } from './folders.ts';
import {
  checkObsSettings,
  DEFAULT_BITRATE,
  isKnownEncoder,
  OPTIMAL,
  readObsOutput,
  streamTrackBitrate,
} from './output.ts';
import { changeIni } from './profile-ini.ts';

type CanvasFromPage = { readonly [Field in keyof Canvas]?: unknown };

const NO_PROFILE = refusal('No OBS profile found — open OBS once to create one.');

export function checkObs(server: string, canvas: CanvasFromPage): Result<OutputCheck> {
  const profileDir = activeObsProfileDir();
  if (!profileDir) return NO_PROFILE;
  const rows = checkObsSettings(readObsOutput(profileDir), { server, ...readCanvas(canvas) });
  return { ok: true, profile: basename(profileDir), rows, hasBackup: lastObsBackup() !== undefined };
}

/** Changes all that is needed or, when it throws, nothing. `ts` is the backup's time: milliseconds since the epoch. */
export function applyObsOutput(canvas: CanvasFromPage, ts = Date.now()): Result<AppliedOutput> {
  const profileDir = activeObsProfileDir();
  if (!profileDir) return NO_PROFILE;
  const current = readObsOutput(profileDir);
  const keepsEncoder = current.mode === 'Advanced' && isKnownEncoder(current.encoder);
  const encoder = keepsEncoder ? current.encoder : 'obs_x264';
  const { bitrate = DEFAULT_BITRATE, ...video } = readCanvas(canvas);

  const backup = backupObsProfile(profileDir, ts);
  try {
    const iniFile = join(profileDir, 'basic.ini');
    const encoderFile = join(profileDir, 'streamEncoder.json');
    replaceFiles([
      { path: iniFile, content: iniWithOutput(iniFile, { encoder, ...video }) },
      { path: encoderFile, content: jsonInPlaceOf(encoderFile, buildStreamEncoderJson(encoder, bitrate)) },
    ]);
  } catch (error) {
    try {
      rollbackObsProfile({ profileDir, backup });
    } catch {
      // The first error tells more.
    }
    throw error;
  }
  return { ok: true, profile: basename(profileDir), encoder, bitrate, backup };
}

/** A value that is no whole number above 0 counts as absent. */
function readCanvas({ width, height, fps, bitrate }: CanvasFromPage) {
  const read = (value: unknown) => {
    const number = finiteNumber(value) ?? 0;
    return Number.isSafeInteger(number) && number > 0 ? number : undefined;
  };
  return { width: read(width), height: read(height), fps: read(fps), bitrate: read(bitrate) };
}

function iniWithOutput(path: string, output: OutputForIni): Buffer {
  const stored = existsSync(path) ? readFileSync(path) : Buffer.alloc(0);
  return changeIni(stored, (text) => applyOutputToIni(withRecordingsOfSimpleMode(text), output));
}

/** In its advanced mode OBS has other settings for recordings and replays, which would land elsewhere or not be made. */
function withRecordingsOfSimpleMode(iniText: string): string {
  const ini = readIni(iniText);
  if (ini.get('Output')?.get('Mode') === 'Advanced') return iniText;
  return ['FilePath', 'RecFormat', 'RecFormat2', 'RecRB', 'RecRBTime', 'RecRBSize'].reduce((text, key) => {
    const value = ini.get('SimpleOutput')?.get(key);
    return value ? patchIniKey(text, 'AdvOut', key === 'FilePath' ? 'RecFilePath' : key, value) : text;
  }, iniText);
}

export interface OutputForIni {
  readonly encoder: string;
  readonly width?: number | undefined;
  readonly height?: number | undefined;
  readonly fps?: number | undefined;
}

/** The profile keeps its size unless both width and height are given, and its frame rate unless `fps` is. */
export function applyOutputToIni(iniText: string, { encoder, width, height, fps }: OutputForIni): string {
  const settings: (readonly [section: string, key: string, value: string | number])[] = [
    ['Output', 'Mode', 'Advanced'],
    ['AdvOut', 'Encoder', encoder],
    ['AdvOut', 'ABitrate', OPTIMAL.audioBitrate],
    ['AdvOut', 'ApplyServiceSettings', 'true'],
    ['Audio', 'SampleRate', OPTIMAL.sampleRate],
  ];
  const ini = readIni(iniText);
  const trackBitrate = streamTrackBitrate(ini);
  if (ini.get('AdvOut')?.has(trackBitrate)) settings.push(['AdvOut', trackBitrate, OPTIMAL.audioBitrate]);
  if (width && height) {
    settings.push(['Video', 'BaseCX', width], ['Video', 'BaseCY', height]);
    settings.push(['Video', 'OutputCX', width], ['Video', 'OutputCY', height]);
  }
  if (fps) settings.push(['Video', 'FPSType', 1], ['Video', 'FPSInt', fps]);
  return settings.reduce((text, [section, key, value]) => patchIniKey(text, section, key, String(value)), iniText);
}

/** OBS keeps the settings of an encoder under that encoder's own names. */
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

/** Checks whether the streamer's OBS has the output settings that a broadcast needs, and writes them on request. */
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type NewContent, replaceFiles } from '#platform/os/replace-file.ts';
import type { AppliedOutput, Canvas, OutputCheck } from '#protocol/bridge-records.ts';
import type { Result } from '#protocol/result.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import { readIni } from '#shared/obs-ini.ts';
import { jsonInPlaceOf } from '../app/obs-files.ts';
import { refusal } from '../bridge/answers.ts';
import { backupObsProfile, lastObsBackup, rollbackObsProfile } from './backups.ts';
import { applyOutputToIni, buildStreamEncoderJson, type OutputForIni, recordingsFor } from './broadcast-settings.ts';
import { broadcastEncoder } from './encoders.ts';
import { activeObsProfileDir } from './folders.ts';
import { checkObsSettings, readObsOutput, recommendedBitrateForType } from './output.ts';
import { changeIni } from './profile-ini.ts';

type CanvasFromPage = { readonly [Field in keyof Canvas]?: unknown };

const NO_PROFILE = refusal('No OBS profile found — open OBS once to create one.');

export function checkObs(server: string, canvas: CanvasFromPage): Result<OutputCheck> {
  const profileDir = activeObsProfileDir();
  if (!profileDir) return NO_PROFILE;
  const rows = checkObsSettings(readObsOutput(profileDir), { server, ...readCanvas(canvas) });
  return { ok: true, profile: basename(profileDir), rows, hasBackup: lastObsBackup() !== undefined };
}

/** Makes a backup first. If a file can't be written, restores the backup and throws. `ts` is in ms since 1970. */
export function applyObsOutput(canvas: CanvasFromPage, ts = Date.now()): Result<AppliedOutput> {
  const profileDir = activeObsProfileDir();
  if (!profileDir) return NO_PROFILE;
  const encoder = broadcastEncoder(readObsOutput(profileDir));
  const { bitrate = recommendedBitrateForType(), ...video } = readCanvas(canvas);

  const backup = backupObsProfile(profileDir, ts);
  try {
    replaceFiles(filesFor(profileDir, { encoder, ...video }, bitrate));
  } catch (error) {
    try {
      rollbackObsProfile({ profileDir, backup });
    } catch {
      // The first error is thrown, because it tells why the new settings could not be written.
    }
    throw error;
  }
  return { ok: true, profile: basename(profileDir), encoder, bitrate, backup };
}

function filesFor(profileDir: string, output: OutputForIni, bitrate: number): NewContent[] {
  const iniFile = join(profileDir, 'basic.ini');
  const stored = existsSync(iniFile) ? readFileSync(iniFile) : Buffer.alloc(0);
  const encoderFile = (name: string, settings: object) => {
    const path = join(profileDir, name);
    return { path, content: jsonInPlaceOf(path, settings) };
  };
  const ownRecording = recordingsFor(readIni(stored.toString()), output)?.encoder;
  return [
    { path: iniFile, content: changeIni(stored, (text) => applyOutputToIni(text, output)) },
    encoderFile('streamEncoder.json', buildStreamEncoderJson(output.encoder, bitrate)),
    ...(ownRecording ? [encoderFile('recordEncoder.json', ownRecording)] : []),
  ];
}

/** A value that isn't a whole number above 0 counts as missing. */
function readCanvas({ width, height, fps, bitrate }: CanvasFromPage) {
  const read = (value: unknown) => {
    const number = finiteNumber(value) ?? 0;
    return Number.isSafeInteger(number) && number > 0 ? number : undefined;
  };
  return { width: read(width), height: read(height), fps: read(fps), bitrate: read(bitrate) };
}

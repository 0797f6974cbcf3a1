/** The files that OBS reads at its start: the settings of a profile, where it streams to, and a scene collection. */
import { join } from 'node:path';
import { lay } from '../support/temporary-folder.ts';

/** The sections of `basic.ini` by name, each with its keys. */
export type ProfileSettings = Readonly<Record<string, Readonly<Record<string, string | number | boolean>>>>;

/** An RTMP address without its last part, and that part. */
export interface StreamTarget {
  readonly server: string;
  readonly key: string;
}

/** The content of `basic/scenes/<name>.json`, as OBS saves it. */
export interface SceneCollection {
  readonly name: string;
  readonly [key: string]: unknown;
}

/** 720p30 with a key frame each second: the lightest settings that still look like a broadcast. */
const lightest: ProfileSettings = {
  Video: { BaseCX: 1280, BaseCY: 720, OutputCX: 1280, OutputCY: 720, FPSType: 0, FPSCommon: 30 },
  Output: { Mode: 'Simple' },
  SimpleOutput: { VBitrate: 2500, ABitrate: 128, UseAdvanced: true, Preset: 'ultrafast', x264Settings: 'keyint=30' },
};

function iniText(settings: ProfileSettings): string {
  const lines = Object.entries(settings).flatMap(([section, keys]) => [
    `[${section}]`,
    ...Object.entries(keys).map(([key, value]) => `${key}=${value}`),
  ]);
  return `${lines.join('\n')}\n`;
}

/** Writes a profile in which `settings` override the lightest settings, key by key. */
export function writeProfile(base: string, name: string, settings: ProfileSettings, stream?: StreamTarget): void {
  const folder = join(base, 'config/obs-studio/basic/profiles', name);
  const merged: Record<string, ProfileSettings[string]> = { ...lightest, General: { Name: name } };
  for (const [section, keys] of Object.entries(settings)) merged[section] = { ...merged[section], ...keys };
  lay(join(folder, 'basic.ini'), iniText(merged));
  if (stream) lay(join(folder, 'service.json'), JSON.stringify({ type: 'rtmp_custom', settings: stream }));
}

export function writeSceneCollection(base: string, collection: SceneCollection): void {
  lay(join(base, 'config/obs-studio/basic/scenes', `${collection.name}.json`), JSON.stringify(collection));
}

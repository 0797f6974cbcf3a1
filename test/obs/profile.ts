/** Writes the files that OBS reads at its start. */
import { join } from 'node:path';
import { lay } from '../support/temporary-folder.ts';

/** OBS's file `basic.ini`, by section and name. */
export type ProfileSettings = Readonly<Record<string, Readonly<Record<string, string | number | boolean>>>>;

/** `key` is the part of the address after the last slash. */
export interface StreamTarget {
  readonly server: string;
  readonly key: string;
}

/** The file in which OBS saves scenes and their sources. */
export interface SceneCollection {
  readonly name: string;
  readonly [key: string]: unknown;
}

/** OBS needs the least processor time with these settings. */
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

/** Where `settings` has no value, OBS gets the lightest settings. */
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

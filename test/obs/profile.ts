/** Writes the files that OBS reads at its start: its settings, the address to which it streams, and its scenes. */
import { join } from 'node:path';
import { lay } from '../support/temporary-folder.ts';

/** The settings in OBS's file `basic.ini`, by section and name. */
export type ProfileSettings = Readonly<Record<string, Readonly<Record<string, string | number | boolean>>>>;

/** The address to which OBS streams. `key` is the part after the last slash. */
export interface StreamTarget {
  readonly server: string;
  readonly key: string;
}

/** The content of a file in which OBS saves scenes and their sources. */
export interface SceneCollection {
  readonly name: string;
  readonly [key: string]: unknown;
}

/**
 * The settings with which OBS needs the least processor time: a picture of 1280x720, 30 frames and one key frame a
 * second.
 */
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

/** Writes the settings of OBS into a folder. OBS uses the lightest settings where `settings` has no value. */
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

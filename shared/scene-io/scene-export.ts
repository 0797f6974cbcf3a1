/** Lists the sources of a scene for a file of OBS or Streamlabs, with positions for a picture of 1920×1080 pixels. */
import { scaleOut } from '../obs-import/canvas-scaling.ts';
import { REFERENCE_FRAME, type Scene } from '../scene-schema/scene.ts';
import { sourceToExportItem, type ExportItem, type ExportOptions } from './map.ts';

export interface SceneCollection {
  readonly name?: string | undefined;
  readonly scenes: readonly { readonly name: string; readonly scene: Scene }[];
}

/** The first source is behind all others. Every source gets a name of its own, which is added to `takenNames`. */
export function exportItems(scene: Scene, takenNames: Set<string>, options: ExportOptions): ExportItem[] {
  return scene.sources
    .toSorted((a, b) => a.z - b.z)
    .map((source) => {
      const item = sourceToExportItem(source, options);
      return { ...item, ...scaleOut(item, REFERENCE_FRAME), name: uniqueName(item.name, takenNames) };
    })
    .filter(({ kind }) => kind !== 'unsupported');
}

/** Adds the result to `taken`. */
export function uniqueName(name: string, taken: Set<string>): string {
  let unique = name;
  for (let count = 2; taken.has(unique); count++) unique = `${name} ${count}`;
  taken.add(unique);
  return unique;
}

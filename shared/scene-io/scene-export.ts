/** Lists a scene's items for an export to any program. The canvas always has the reference frame's size. */
import { scaleOut } from '../obs-import/canvas-scaling.ts';
import { REFERENCE_FRAME, type Scene } from '../scene-schema/scene.ts';
import { sourceToExportItem, type ExportItem, type ExportOptions } from './map.ts';

export interface SceneCollection {
  readonly name?: string | undefined;
  readonly scenes: readonly { readonly name: string; readonly scene: Scene }[];
}

/**
 * The scene's items, the bottom of the stack first. Each name is added to `takenNames`, which makes the names unique in
 * the whole export.
 */
export function exportItems(scene: Scene, takenNames: Set<string>, options: ExportOptions): ExportItem[] {
  return scene.sources
    .toSorted((a, b) => a.z - b.z)
    .map((source) => {
      const item = sourceToExportItem(source, options);
      return { ...item, ...scaleOut(item, REFERENCE_FRAME), name: uniqueName(item.name, takenNames) };
    })
    .filter(({ kind }) => kind !== 'unsupported');
}

/** The name, followed by the first free number if it is taken. The result is added to `taken`. */
export function uniqueName(name: string, taken: Set<string>): string {
  let unique = name;
  for (let count = 2; taken.has(unique); count++) unique = `${name} ${count}`;
  taken.add(unique);
  return unique;
}

/**
 * Writes scenes in the format of OBS's own files, so that OBS has the scenes as soon as it starts. An OBS that has just
 * started may ignore changes that the app sends to it.
 */
import { forObs } from './for-obs.ts';
import type { ObsSceneOp, TransformOp } from './obs-scene-op.ts';
import { ALIGN_TOP_LEFT, BOUNDS_SCALE_INNER } from './parse-collection.ts';

/** OBS itself gives this id to its main canvas on every PC. */
export const MAIN_CANVAS_UUID = '6c69626f-6273-4c00-9d88-c5136d61696e';
/** The OBS plugin for vertical pictures gives this name and these settings to its canvas. */
export const AITUM_CANVAS_NAME = 'Aitum Vertical';
export const AITUM_CANVAS_FLAGS = 14;

export interface CollectionInput {
  readonly scenes?: readonly SceneOps[];
  /** The size of OBS's main canvas. */
  readonly video?: { readonly width?: number; readonly height?: number };
  /** The scene that OBS shows after its start. If it is left out, OBS shows the first scene. */
  readonly activeObsName?: string | undefined;
  readonly collectionName?: string | undefined;
  readonly vertical?: VerticalCanvas | undefined;
}

export interface SceneOps {
  readonly obsName: string;
  readonly ops: readonly ObsSceneOp[];
  /** Sources that belong to the scene but aren't visible. */
  readonly hidden?: ReadonlySet<string>;
}

export interface VerticalCanvas {
  readonly scenes: readonly SceneOps[];
  /** Must stay the same, or the OBS plugin for vertical pictures would add another canvas at each start. */
  readonly canvasUuid?: string | undefined;
  readonly canvasName?: string | undefined;
}

export interface ObsCollection {
  readonly name: string;
  readonly resolution: { readonly x: number; readonly y: number };
  readonly current_program_scene: string;
  readonly current_scene: string;
  readonly scene_order: readonly { readonly name: string }[];
  readonly sources: readonly (InputEntry | SceneEntry)[];
  readonly canvases?: readonly { readonly info: object }[];
}

interface InputEntry {
  readonly name: string;
  readonly id: string;
  readonly settings: Readonly<Record<string, unknown>>;
}

interface SceneEntry {
  readonly name: string;
  readonly id: 'scene';
  readonly settings: { readonly items: readonly object[]; readonly canvas_active?: true };
  readonly canvas_uuid?: string;
}

export function buildCollection({
  scenes = [],
  video,
  activeObsName,
  collectionName,
  vertical,
}: CollectionInput = {}): ObsCollection {
  const verticalScenes = vertical?.scenes ?? [];
  const isMultiCanvas = verticalScenes.length > 0;
  if (isMultiCanvas && !vertical?.canvasUuid) {
    throw new Error('buildCollection: vertical.canvasUuid is required when vertical scenes are provided');
  }
  // Both canvases use the same sources, so each source is written to the file only once.
  const inputs = new Map<string, InputEntry>();
  const mainEntries = _sceneSourcesFrom(scenes, inputs, isMultiCanvas ? { canvasUuid: MAIN_CANVAS_UUID } : {});
  const verticalEntries = _sceneSourcesFrom(verticalScenes, inputs, {
    canvasUuid: vertical?.canvasUuid,
    canvasActive: true,
  });
  const activeScene = activeObsName || (scenes[0]?.obsName ?? '');
  return forObs({
    name: collectionName || 'VeskStream',
    resolution: { x: video?.width || 1920, y: video?.height || 1080 },
    current_program_scene: activeScene,
    // If `current_scene` is missing, OBS first shows nothing at all and then the first scene.
    current_scene: activeScene,
    scene_order: scenes.map(({ obsName }) => ({ name: obsName })),
    sources: [...inputs.values(), ...mainEntries, ...verticalEntries],
    ...(isMultiCanvas && {
      canvases: [
        {
          info: {
            name: vertical?.canvasName || AITUM_CANVAS_NAME,
            uuid: vertical?.canvasUuid,
            private: false,
            flags: AITUM_CANVAS_FLAGS,
          },
        },
      ],
    }),
  });
}

interface CanvasBinding {
  readonly canvasUuid?: string | undefined;
  readonly canvasActive?: boolean;
}

/** Adds all sources of the scenes to `inputsByName`. */
function _sceneSourcesFrom(
  list: readonly SceneOps[],
  inputsByName: Map<string, InputEntry>,
  { canvasUuid, canvasActive = false }: CanvasBinding,
): SceneEntry[] {
  return list.map(({ obsName, ops, hidden }) => {
    for (const op of ops) {
      if (op.op !== 'createInput' || !op.inputName || inputsByName.has(op.inputName)) continue;
      inputsByName.set(op.inputName, { name: op.inputName, id: op.kind, settings: op.settings });
    }
    return {
      name: obsName,
      id: 'scene',
      settings: { items: itemsOf(ops, hidden), ...(canvasActive && { canvas_active: true }) },
      ...(canvasUuid && { canvas_uuid: canvasUuid }),
    };
  });
}

/** The first item is behind all others. */
function itemsOf(ops: readonly ObsSceneOp[], hidden?: ReadonlySet<string>): object[] {
  const created = new Set<string>();
  const transforms = new Map<string, TransformOp>();
  const order = new Map<string, number>();
  for (const op of ops) {
    if (op.op === 'createInput' && op.inputName) created.add(op.inputName);
    else if (op.op === 'transform') transforms.set(op.inputName, op);
    else if (op.op === 'order') order.set(op.inputName, op.index);
  }
  const names = new Set([...created, ...transforms.keys(), ...order.keys()]);
  const indexOf = (name: string) => order.get(name) ?? Infinity;
  return [...names]
    .toSorted((a, b) => (indexOf(a) === indexOf(b) ? 0 : indexOf(a) - indexOf(b)))
    .map((name) => ({ ...sceneItem(name, transforms.get(name)), ...(hidden?.has(name) && { visible: false }) }));
}

function sceneItem(name: string, transform: TransformOp | undefined): object {
  const { x, y, w, h } = transform ?? { x: 0, y: 0, w: 0, h: 0 };
  // In a box without width or height, a source would be invisible. Without any box, OBS shows it in its original size.
  const hasBox = w >= 1 && h >= 1;
  return {
    name,
    visible: true,
    pos: { x, y },
    bounds: hasBox ? { x: w, y: h } : { x: 0, y: 0 },
    bounds_type: hasBox ? BOUNDS_SCALE_INNER : 0,
    // If `bounds_align` is missing, OBS puts the source into the middle of its box.
    bounds_align: ALIGN_TOP_LEFT,
    scale: { x: 1, y: 1 },
    align: ALIGN_TOP_LEFT,
  };
}

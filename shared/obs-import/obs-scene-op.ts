/**
 * The steps that build one OBS scene. The same list is replayed over obs-websocket into a running OBS and written to
 * disk as a scene collection, so a scene looks alike whichever road built it.
 */

export type ObsSceneOp = EnsureSceneOp | CreateInputOp | TransformOp | OrderOp;

/** The scene exists; the transforms and orders that follow apply to it. */
export interface EnsureSceneOp {
  readonly op: 'ensureScene';
  readonly scene: string;
}

/** An input of this kind and these settings exists under this name and has an enabled item in the scene. */
export interface CreateInputOp {
  readonly op: 'createInput';
  readonly scene: string;
  readonly inputName: string;
  /** OBS input kind, such as "browser_source". */
  readonly kind: string;
  readonly settings: Readonly<Record<string, unknown>>;
  /** The model source an overlay was built from. The primary video has none, so it is never left out as harmful. */
  readonly sourceId?: string;
}

/** The item's top-left corner, and the box it is fitted inside with its aspect kept; whole canvas pixels. */
export interface TransformOp {
  readonly op: 'transform';
  readonly inputName: string;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** The item's place in the stack; 0 is the bottom. */
export interface OrderOp {
  readonly op: 'order';
  readonly inputName: string;
  readonly index: number;
}

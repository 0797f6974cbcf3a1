/**
 * The steps with which the app creates a scene in OBS. They are sent to a running OBS, or their result is written to
 * OBS's files before OBS starts.
 */

export type ObsSceneOp = EnsureSceneOp | CreateInputOp | TransformOp | OrderOp;

export interface EnsureSceneOp {
  readonly op: 'ensureScene';
  readonly scene: string;
}

/** Creates a source if it doesn't exist, and adds it to the scene. */
export interface CreateInputOp {
  readonly op: 'createInput';
  readonly scene: string;
  readonly inputName: string;
  /** OBS's name for the kind of source, such as "browser_source". */
  readonly kind: string;
  readonly settings: Readonly<Record<string, unknown>>;
  /** The id in the stored scene, by which the app remembers a source that makes OBS hang. Undefined for the camera. */
  readonly sourceId?: string;
}

/** Fits a source into a box without changing its proportions. All values are in pixels of the canvas. */
export interface TransformOp {
  readonly op: 'transform';
  readonly inputName: string;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** The source with `index` 0 is behind all others. */
export interface OrderOp {
  readonly op: 'order';
  readonly inputName: string;
  readonly index: number;
}

/**
 * Defines the steps with which the app creates a scene in OBS. The app sends the steps to a running OBS, or writes
 * their result to OBS's files before OBS starts.
 */

export type ObsSceneOp = EnsureSceneOp | CreateInputOp | TransformOp | OrderOp;

/** Creates a scene in OBS if it doesn't exist. Other steps then add sources to the scene. */
export interface EnsureSceneOp {
  readonly op: 'ensureScene';
  readonly scene: string;
}

/** Creates a source in OBS if it doesn't exist, and adds it to the scene. */
export interface CreateInputOp {
  readonly op: 'createInput';
  readonly scene: string;
  readonly inputName: string;
  /** OBS's name for the kind of source, such as "browser_source". */
  readonly kind: string;
  readonly settings: Readonly<Record<string, unknown>>;
  /**
   * The source's id in the stored scene. If a source makes OBS hang, the app remembers the source by this id. Undefined
   * for the camera.
   */
  readonly sourceId?: string;
}

/**
 * Moves a source to a position, and fits it into a box without changing its proportions. All values are in pixels of
 * the canvas.
 */
export interface TransformOp {
  readonly op: 'transform';
  readonly inputName: string;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** Decides which sources cover others: the source with `index` 0 is behind all others. */
export interface OrderOp {
  readonly op: 'order';
  readonly inputName: string;
  readonly index: number;
}

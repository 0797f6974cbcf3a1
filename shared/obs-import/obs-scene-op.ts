/**
 * The steps that build one OBS scene. The same list is sent to a running OBS over obs-websocket and written to disk as
 * a scene collection, so that both give the same scene.
 */

export type ObsSceneOp = EnsureSceneOp | CreateInputOp | TransformOp | OrderOp;

/** Creates the scene if it is missing. The transforms and orders that follow apply to it. */
export interface EnsureSceneOp {
  readonly op: 'ensureScene';
  readonly scene: string;
}

/** Makes sure that OBS has the input with this kind and these settings, and an enabled item of it in the scene. */
export interface CreateInputOp {
  readonly op: 'createInput';
  readonly scene: string;
  readonly inputName: string;
  /** OBS input kind, such as "browser_source". */
  readonly kind: string;
  readonly settings: Readonly<Record<string, unknown>>;
  /**
   * The overlay's id in the scene. By this id, later builds leave out an overlay that hung OBS. Undefined for the
   * camera.
   */
  readonly sourceId?: string;
}

/** The item's top-left corner, and the box into which the item is fitted without distortion, in whole canvas pixels. */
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

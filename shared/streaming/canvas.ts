/** The picture format ("canvas") for which a stream is made, such as landscape or portrait. */

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface CanvasSpec extends Size {
  readonly id: string;
  readonly label: string;
  /** Such as "16:9". It is only shown to the user, and the app calculates with `width` and `height`. */
  readonly aspect: string;
  /** How a scene is fitted into the picture, such as "crop". */
  readonly mode: string;
  /** The part of a scene that is kept when the rest is cut off: "center", "left", "right" or "top". */
  readonly cropAnchor: string;
}

/** Platforms name a picture by its shorter side: an upright picture of 1080x1920 is called 1080p. */
export function shortEdge({ width, height }: Size): number {
  return Math.min(width, height);
}

export function haveSameSize(a: Size, b: Size): boolean {
  return a.width === b.width && a.height === b.height;
}

/** Sizes may be rounded to whole pixels: 854×480 and 1366×768 count as 16:9. */
export function haveSameShape(a: Size, b: Size): boolean {
  return Math.abs((a.width * b.height) / (a.height * b.width) - 1) < 0.01;
}

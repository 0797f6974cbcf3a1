/** Describes the picture format ("canvas") for which a stream is made, such as landscape or portrait. */

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface CanvasSpec extends Size {
  /** The short name of the picture format. The default is "landscape". */
  readonly id: string;
  readonly label: string;
  /** The aspect ratio, such as "16:9", as a text for the user. The app calculates only with `width` and `height`. */
  readonly aspect: string;
  /** How a scene is fitted into the picture, for example "crop". */
  readonly mode: string;
  /** The part of a scene that is kept when the rest is cut off: "center", "left", "right" or "top". */
  readonly cropAnchor: string;
}

/**
 * Returns the shorter side of a picture, by which platforms name its size: an upright picture of 1080x1920 is called
 * 1080p.
 */
export function shortEdge({ width, height }: Size): number {
  return Math.min(width, height);
}

/**
 * Returns whether two pictures have the same shape. Sizes may be rounded to whole pixels: 854×480 and 1366×768 count as
 * 16:9.
 */
export function haveSameShape(a: Size, b: Size): boolean {
  return Math.abs((a.width * b.height) / (a.height * b.width) - 1) < 0.01;
}

/** The framing that a stream is made for. One canvas means one video encode. */

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface CanvasSpec extends Size {
  /** The canvas slug; "landscape" is the default. */
  readonly id: string;
  readonly label: string;
  /** Such as "16:9". For display only: width and height decide. */
  readonly aspect: string;
  /** How a scene is to fill the canvas: "crop", "fit" or "scene". */
  readonly mode: string;
  /** Which part a crop keeps: "center", "left", "right" or "top". */
  readonly cropAnchor: string;
}

/** The size by which platforms name a stream: a 1080x1920 portrait canvas is a 1080p stream. */
export function shortEdge({ width, height }: Size): number {
  return Math.min(width, height);
}

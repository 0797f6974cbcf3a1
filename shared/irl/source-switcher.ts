/** The picture size that every source of one broadcast has to share, in pixels. */
export interface CompositeCanvas {
  readonly width: number;
  readonly height: number;
  readonly fps?: number;
}

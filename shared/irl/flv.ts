/** Reads and writes FLV: what a tag carries, the picture size in an H.264 header, whole files and single tags. */

/** One video or audio tag: the unit that the switcher, the delay and every card clip carry. */
export interface FlvTag {
  readonly kind: 'video' | 'audio';
  /** The tag's body, exactly as an RTMP video or audio message carries it. */
  readonly payload: Uint8Array;
  /** Decode time in ms. */
  readonly timestamp: number;
}

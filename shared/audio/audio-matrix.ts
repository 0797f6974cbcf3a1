/**
 * The streamer's audio matrix: which audio buses are heard in which outputs. Every bus is in every
 * mix until a cell takes it out.
 */

/** A bus stands for one OBS audio input and bears its name; a bare text is both id and name. */
export type AudioBus = string | { readonly id: string; readonly name?: string };

/** `outputRef` is "vod" for the recording, or "dest:" and a destination's id. */
export interface AudioMatrixCell {
  readonly busId: string;
  readonly outputRef: string;
  readonly included: boolean;
}

export interface AudioMatrixConfig {
  readonly buses: readonly AudioBus[];
  readonly cells: readonly AudioMatrixCell[];
  readonly destinations: readonly { readonly id: string | number }[];
}

/** Which audio track of the program one destination takes. */

export interface AudioPlan {
  /** Counts from 0, as ffmpeg's "0:a:N" does (OBS track minus 1); 0 is the full mix. */
  readonly trackIndex: number;
  readonly reencode: boolean;
  readonly codec: string;
}

/** The full mix, sent on as it is. */
export const DEFAULT_PLAN: AudioPlan = Object.freeze({ trackIndex: 0, reencode: false, codec: 'copy' });

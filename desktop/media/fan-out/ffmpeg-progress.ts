/** Reads what ffmpeg writes to standard error: its progress, its input's description and its errors. */

/** The figures of one running ffmpeg, each there once ffmpeg has reported it. */
export interface FfmpegProgress {
  /** When the record was created, then the end of the latest progress block. */
  at: number;
  /** "HH:MM:SS" of program sent. */
  time?: string;
  /** kbit/s, as ffmpeg prints it. */
  bitrate?: string;
  fps?: string;
  /** 1 is real time. */
  speed?: string;
  bytes?: number;
  drops?: number;
  sourceWidth?: number;
  sourceHeight?: number;
  sourceBitrateKbps?: number;
}

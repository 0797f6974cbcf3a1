/** The service's answers to the engine about its cloud relays. */

export interface RelayServer {
  readonly hostname: string;
  readonly region?: string;
}

/** The relay's own totals of a finished session, one row for each platform. */
export interface RelaySessionSummary {
  readonly dests: readonly {
    platform: string;
    bytesOut: number;
    peakKbps: number;
    droppedFrames: number;
    peakFps: number;
    errorMessage: string | null;
  }[];
}

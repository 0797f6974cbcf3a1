/** What the service tells about its relays. */

export interface RelayServer {
  readonly hostname: string;
  readonly region?: string;
}

/** What a relay has sent during a finished broadcast. */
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

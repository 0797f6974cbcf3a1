/** The service's answers to the app's questions about its relays, which send a broadcast to all platforms. */

export interface RelayServer {
  readonly hostname: string;
  readonly region?: string;
}

/** What a relay has sent during a finished broadcast, with one entry for each platform. */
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

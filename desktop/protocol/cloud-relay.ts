/**
 * Defines the data that the service returns about its relays: the address of a relay, and what the relay has sent to
 * each platform.
 */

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

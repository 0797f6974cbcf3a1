/** The cloud relay as the service describes it, and what the engine asks of the service about it. */

/** Handed whole by the 5 s relay-status read; the engine reads these fields and ignores the rest. */
export interface CloudRelayConfig {
  enabled: boolean;
  /** The preferred relay host; with `pod` the ingest host of the cloud studio pod. */
  hostname?: string;
  region?: string;
  rtmpPort?: number;
  /** The primary relay stream key: a credential. */
  key?: string;
  irl?: {
    enabled?: boolean;
    /** The relay key of switcher role B, under which this PC publishes whenever it is there: a credential. */
    fallbackKey?: string;
  };
  pod?: boolean;
  sessionId?: string;
  rtspPort?: number;
  tsPort?: number;
  activeSession?: { id?: string };
  shared?: { studioDesired?: boolean; cloudEnabled?: boolean };
}

export interface RelayServer {
  hostname: string;
  region?: string;
}

/** The relay's own totals of a finished session, one row for each platform. */
export interface RelaySessionSummary {
  dests: readonly {
    platform: string;
    bytesOut?: number;
    peakKbps?: number;
    droppedFrames?: number;
    peakFps?: number;
    errorMessage?: string;
  }[];
}

/** What a stream can do over RTMP, SRT or SRTLA. */
export interface IngestCaps {
  /** Whether one stream can carry several audio tracks. */
  readonly multiTrack: boolean;
  /** Whether one stream can use several network connections at the same time. */
  readonly bonded: boolean;
}

export const TRANSPORT_CAPS = Object.freeze({
  rtmp: { multiTrack: false, bonded: false },
  srt: { multiTrack: true, bonded: false },
  srtla: { multiTrack: true, bonded: true },
}) satisfies Readonly<Record<string, IngestCaps>>;

/** `override.multiTrack` replaces the usual answer, for example for an encoder with Enhanced RTMP. */
export function ingestCaps(transport: string, override?: { readonly multiTrack?: unknown }): IngestCaps {
  if (!isTransport(transport)) throw new Error(`unknown ingest transport: ${transport}`);
  const { multiTrack, bonded } = TRANSPORT_CAPS[transport];
  return { multiTrack: typeof override?.multiTrack === 'boolean' ? override.multiTrack : multiTrack, bonded };
}

function isTransport(name: string): name is keyof typeof TRANSPORT_CAPS {
  return Object.hasOwn(TRANSPORT_CAPS, name);
}

/** The abilities of a transport that an ingest accepts. */
export interface IngestCaps {
  /** Whether one publish can carry several audio tracks. */
  readonly multiTrack: boolean;
  /** Whether a publish is sent over several network links at once. */
  readonly bonded: boolean;
}

export const TRANSPORT_CAPS = Object.freeze({
  rtmp: { multiTrack: false, bonded: false },
  srt: { multiTrack: true, bonded: false },
  srtla: { multiTrack: true, bonded: true },
}) satisfies Readonly<Record<string, IngestCaps>>;

/** `override.multiTrack` is for a publisher that does better than its transport, as Enhanced RTMP does. */
export function ingestCaps(transport: string, override?: { readonly multiTrack?: unknown }): IngestCaps {
  if (!isTransport(transport)) throw new Error(`unknown ingest transport: ${transport}`);
  const { multiTrack, bonded } = TRANSPORT_CAPS[transport];
  return { multiTrack: typeof override?.multiTrack === 'boolean' ? override.multiTrack : multiTrack, bonded };
}

function isTransport(name: string): name is keyof typeof TRANSPORT_CAPS {
  return Object.hasOwn(TRANSPORT_CAPS, name);
}

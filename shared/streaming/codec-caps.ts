/** Which video codecs each platform's ingest accepts, and the one encode that each canvas needs. */

export const DEFAULT_CANVAS_ID = 'landscape';

export type VideoCodec = 'h264' | 'hevc' | 'av1';

/** The codecs in order of preference. */
export const ALL_CODECS: readonly VideoCodec[] = ['h264', 'hevc', 'av1'];

/** Twitch takes HEVC from invited accounts only. */
export const TWITCH_HEVC_PILOT = false;

export interface CodecOptions {
  readonly hevcPilot?: boolean;
}

/** A destination with the field names under which the service stores it. */
export interface StoredDestination {
  readonly id: string | number;
  readonly platform?: string | null;
  readonly canvas_id?: string | null;
  readonly video_codec?: string | null;
  readonly resolution?: string | null;
  readonly bitrate_kbps?: number | null;
}

export interface EncodeSetting {
  readonly codec: VideoCodec;
  /** Null means the canvas's own size. */
  readonly resolution: string | null;
  /** Null means the encoder's default. */
  readonly bitrateKbps: number | null;
}

/** A destination that declares a codec its own platform refuses: a mistake in its settings. */
export interface UnsupportedDecl {
  readonly destinationId: string | number;
  readonly platform: string;
  readonly codec: string;
}

export interface CanvasEncode {
  readonly canvasId: string;
  readonly destinationIds: readonly (string | number)[];
  readonly codecs: readonly string[];
  /**
   * True if no single encode suits all destinations of this canvas. The user then has to pick a codec that all of them
   * accept.
   */
  readonly conflict: boolean;
  readonly encode: EncodeSetting | null;
  readonly unsupported: readonly UnsupportedDecl[];
}

export interface OutputEncodePlan {
  readonly canvases: readonly CanvasEncode[];
  readonly hasConflict: boolean;
}

export function allowedCodecs(platform: string | null | undefined, opts: CodecOptions = {}): VideoCodec[] {
  switch ((platform ?? '').toLowerCase()) {
    case 'youtube':
    case 'custom':
      return [...ALL_CODECS];
    case 'twitch':
      return (opts.hevcPilot ?? TWITCH_HEVC_PILOT) ? ['h264', 'hevc'] : ['h264'];
    default:
      return ['h264'];
  }
}

export function isCodecAllowed(platform: string | null | undefined, codec: string, opts?: CodecOptions): boolean {
  return allowedCodecs(platform, opts).some((allowed) => allowed === codec);
}

export function resolveOutputEncode(
  destinations: readonly StoredDestination[] | null | undefined,
  opts?: CodecOptions,
): OutputEncodePlan {
  const boundTo = new Map<string, StoredDestination[]>();
  for (const destination of destinations ?? []) {
    const canvasId = destination.canvas_id || DEFAULT_CANVAS_ID;
    const bound = boundTo.get(canvasId);
    if (bound) bound.push(destination);
    else boundTo.set(canvasId, [destination]);
  }
  const canvases = [...boundTo].map(([canvasId, bound]) => encodeOf(canvasId, bound, opts));
  return { canvases, hasConflict: canvases.some(({ conflict }) => conflict) };
}

function encodeOf(canvasId: string, bound: readonly StoredDestination[], opts?: CodecOptions): CanvasEncode {
  const declared = bound.map(({ id, platform, video_codec }) => ({
    destinationId: id,
    platform: platform ?? '',
    codec: video_codec || 'h264',
  }));
  const codecs = [...new Set(declared.map(({ codec }) => codec))];
  const unsupported = declared.filter(({ platform, codec }) => !isCodecAllowed(platform, codec, opts));
  const sharedCodec = codecs.length === 1 ? ALL_CODECS.find((codec) => codec === codecs[0]) : undefined;
  const conflict = !sharedCodec || unsupported.length > 0;
  return {
    canvasId,
    destinationIds: bound.map(({ id }) => id),
    codecs,
    conflict,
    encode: conflict
      ? null
      : {
          codec: sharedCodec,
          resolution: bound.find(({ resolution }) => resolution != null)?.resolution ?? null,
          bitrateKbps: bound.find(({ bitrate_kbps }) => bitrate_kbps != null)?.bitrate_kbps ?? null,
        },
    unsupported,
  };
}

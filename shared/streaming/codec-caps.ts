/** Which video codecs each platform accepts, and how the video for each picture format is encoded. */

export const DEFAULT_CANVAS_ID = 'landscape';

export type VideoCodec = 'h264' | 'hevc' | 'av1';

/** The preferred codec comes first. */
export const ALL_CODECS: readonly VideoCodec[] = ['h264', 'hevc', 'av1'];

/** Twitch accepts HEVC only from accounts that take part in a trial. */
export const TWITCH_HEVC_PILOT = false;

export interface CodecOptions {
  readonly hevcPilot?: boolean;
}

/** A destination with the service's names of the fields. */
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
  /** The size that the destinations want, such as "1280x720". Null means that the picture keeps its size. */
  readonly resolution: string | null;
  /** Null means the encoder's default. */
  readonly bitrateKbps: number | null;
}

/** A destination whose settings ask for a codec that its platform refuses. */
export interface UnsupportedDecl {
  readonly destinationId: string | number;
  readonly platform: string;
  readonly codec: string;
}

export interface CanvasEncode {
  readonly canvasId: string;
  readonly destinationIds: readonly (string | number)[];
  readonly codecs: readonly string[];
  /** Whether the streamer has to choose another codec, because the chosen codecs don't work for all destinations. */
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

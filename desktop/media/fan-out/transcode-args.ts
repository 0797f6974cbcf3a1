/** Builds the ffmpeg arguments that make a copy of the program in another size or format. */
import { isCount } from '#shared/outside-data.ts';
import { haveSameShape, type Size } from '#shared/streaming/canvas.ts';

export interface TranscodeOutput {
  readonly masterUrl: string;
  readonly width: number;
  readonly height: number;
  readonly codec: string;
  readonly bitrateKbps: number | null;
  readonly outUrl: string;
  /** The size of the program. Missing or null if the size is unknown. */
  readonly programSize?: Size | null;
}

const QUIET = '-hide_banner -loglevel error -nostats'.split(' ');
/** Lets the graphics card decode the picture if it can. Otherwise the processor decodes it. */
const DECODE = ['-hwaccel', 'auto'];
/**
 * Puts key frames where the program has them. Platforms want a key frame every few seconds, but encoders would make
 * them more rarely.
 */
const KEY_FRAMES = ['-force_key_frames', 'source'];
const PUBLISH = '-pix_fmt yuv420p -c:a copy -f flv'.split(' ');

export function buildRenditionArgs({
  masterUrl,
  width,
  height,
  codec,
  bitrateKbps,
  outUrl,
  programSize,
}: TranscodeOutput): string[] {
  const size = { width: isCount(width) ? width : 1280, height: isCount(height) ? height : 720 };
  const resize = resizeFilter(size, programSize ?? size);
  const encoder = codecToEncoder(codec);
  const bitrate = isCount(bitrateKbps) ? ['-b:v', `${bitrateKbps}k`] : [];
  const encode = ['-vf', resize, '-c:v', encoder, '-preset', PRESETS[encoder], ...bitrate, ...KEY_FRAMES];
  return [...QUIET, ...DECODE, '-i', masterUrl, ...encode, ...PUBLISH, outUrl];
}

/**
 * Returns the ffmpeg filter that gives the program this size. If the program has another shape, the filter adds black
 * bars, because viewers would otherwise see a stretched picture.
 */
function resizeFilter(size: Size, programSize: Size): string {
  const sizeText = `${size.width}:${size.height}`;
  if (haveSameShape(size, programSize)) return `scale=${sizeText}`;
  return `scale=${sizeText}:force_original_aspect_ratio=decrease,pad=${sizeText}:(ow-iw)/2:(oh-ih)/2,setsar=1`;
}

/**
 * The speed setting of each encoder. libsvtav1 takes only numbers; 10 needs about as much processor time as "fast" of
 * libx265.
 */
const PRESETS = { libx264: 'fast', libx265: 'fast', libsvtav1: '10' };

export function codecToEncoder(codec: string | null | undefined): keyof typeof PRESETS {
  switch (codec?.toLowerCase()) {
    case 'hevc':
      return 'libx265';
    case 'av1':
      return 'libsvtav1';
    default:
      return 'libx264';
  }
}

/** The ffmpeg arguments that make a copy of the program in another size or format. */
import { isCount } from '#shared/outside-data.ts';
import { haveSameShape, type Size } from '#shared/streaming/canvas.ts';

export interface TranscodeOutput {
  readonly masterUrl: string;
  readonly width: number;
  readonly height: number;
  readonly codec: string;
  readonly bitrateKbps: number | null;
  readonly outUrl: string;
  readonly programSize?: Size | null;
}

const QUIET = '-hide_banner -loglevel error -nostats'.split(' ');
/** If the graphics card can't decode the picture, the processor does. */
const DECODE = ['-hwaccel', 'auto'];
/** Platforms want a key frame every few seconds, as the program has them. Encoders would make them more rarely. */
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

/** Black bars keep a program of another shape from being stretched. */
function resizeFilter(size: Size, programSize: Size): string {
  const sizeText = `${size.width}:${size.height}`;
  if (haveSameShape(size, programSize)) return `scale=${sizeText}`;
  return `scale=${sizeText}:force_original_aspect_ratio=decrease,pad=${sizeText}:(ow-iw)/2:(oh-ih)/2,setsar=1`;
}

/** libsvtav1 takes only numbers; 10 needs about as much processor time as "fast" of libx265. */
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

/** The ffmpeg arguments that make one smaller or re-encoded copy of the program on the local ingest. */
import { isCount } from '#shared/outside-data.ts';

export interface TranscodeOutput {
  readonly masterUrl: string;
  readonly width: number;
  readonly height: number;
  readonly codec: string;
  readonly bitrateKbps: number | null;
  readonly outUrl: string;
}

const QUIET = '-hide_banner -loglevel error -nostats'.split(' ');
/** Decodes on the graphics card where that works, and otherwise without it. */
const DECODE = ['-hwaccel', 'auto'];
/** Key frames as in the program: platforms want one every few seconds, but the encoder's default is about eight. */
const KEY_FRAMES = ['-force_key_frames', 'source'];
const PUBLISH = '-pix_fmt yuv420p -c:a copy -f flv'.split(' ');

export function buildRenditionArgs({
  masterUrl,
  width,
  height,
  codec,
  bitrateKbps,
  outUrl,
}: TranscodeOutput): string[] {
  const scale = `scale=${isCount(width) ? width : 1280}:${isCount(height) ? height : 720}`;
  const encoder = codecToEncoder(codec);
  const bitrate = isCount(bitrateKbps) ? ['-b:v', `${bitrateKbps}k`] : [];
  const encode = ['-vf', scale, '-c:v', encoder, '-preset', PRESETS[encoder], ...bitrate, ...KEY_FRAMES];
  return [...QUIET, ...DECODE, '-i', masterUrl, ...encode, ...PUBLISH, outUrl];
}

/** libsvtav1 knows its presets by number only; 10 costs about as much as the "fast" of libx265. */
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

/**
 * The format of every card. A card becomes part of the running program, so it has the program's size and frame rate, a
 * key frame every two seconds, no B-frames, and one AAC sound track.
 */
import type { CompositeCanvas } from '../source-switcher.ts';

export interface CardProfile {
  /** The encoder needs even whole numbers for width and height. */
  readonly width: number;
  readonly height: number;
  readonly fps: number;
  /** Frames from one key frame to the next. */
  readonly gop: number;
  readonly profile: string;
  readonly level: string;
  readonly videoBitrate: string;
  readonly audioBitrate: string;
  readonly sampleRate: number;
  readonly channels: number;
  /** The colour of the bars beside an image that doesn't fill the card. */
  readonly padColor: string;
}

export interface CardItem {
  readonly kind: CardKind;
  readonly durationSec?: unknown;
  /** Whether a video is repeated until its time on the card is over. */
  readonly loop?: boolean;
  /** A video without sound gets a silent sound track if the card plays the sound of its videos. */
  readonly isSilent?: boolean;
  /** ffmpeg refuses a larger picture instead of decoding it. */
  readonly maxPixels?: number;
}

export interface CardRender {
  readonly items: readonly CardItem[];
  /** `files[0]` belongs to `items[0]`, `files[1]` to `items[1]`, and so on. */
  readonly files: readonly string[];
  /** Whether the card has the sound of its videos. */
  readonly audio?: boolean;
  readonly outPath: string;
  readonly canvas?: CardCanvas | undefined;
  readonly videoCodec?: string;
  readonly extraOutputArgs?: readonly string[];
  /** An additional ffmpeg filter for the finished picture, such as a countdown. */
  readonly videoFilterSuffix?: string;
}

export type CardKind = 'image' | 'video';
/** `width` and `height` are the size of the program. */
export type CardCanvas = Partial<CardProfile> & Pick<CompositeCanvas, 'width' | 'height'>;

export const CANON: CardProfile = {
  width: 1920,
  height: 1080,
  fps: 30,
  gop: 60,
  profile: 'high',
  level: '4.0',
  videoBitrate: '6000k',
  audioBitrate: '160k',
  sampleRate: 48_000,
  channels: 2,
  padColor: '0x141110',
};

export const DEFAULT_IMAGE_SEC = 10;
export const MAX_ITEM_SEC = 300;
export const MAX_TOTAL_SEC = 600;

const KEYFRAME_SEC = 2;
/** Some levels of H.264. Each level limits the number of blocks of 16x16 pixels, in one picture and in one second. */
const LEVELS = [
  { level: CANON.level, perPicture: 8192, perSecond: 245_760 },
  { level: '4.2', perPicture: 8704, perSecond: 522_240 },
  { level: '5.0', perPicture: 22_080, perSecond: 589_824 },
  { level: '5.1', perPicture: 36_864, perSecond: 983_040 },
];
const VIDEO_EXT = new Set(['mp4', 'mov', 'webm', 'mkv', 'm4v', 'avi', 'flv', 'ts', 'mpg', 'mpeg']);

export function resolveProfile(canvas?: CardCanvas): CardProfile {
  if (!canvas) return CANON;
  const fps = Math.round(positive(canvas.fps) ?? CANON.fps);
  const width = evenSide(canvas.width) ?? CANON.width;
  const height = evenSide(canvas.height) ?? CANON.height;
  return {
    width,
    height,
    fps,
    gop: Math.round(positive(canvas.gop) ?? KEYFRAME_SEC * fps),
    profile: canvas.profile || CANON.profile,
    level: canvas.level || levelFor(width, height, fps),
    videoBitrate: canvas.videoBitrate || CANON.videoBitrate,
    audioBitrate: canvas.audioBitrate || CANON.audioBitrate,
    sampleRate: canvas.sampleRate || CANON.sampleRate,
    channels: canvas.channels || CANON.channels,
    padColor: canvas.padColor || CANON.padColor,
  };
}

/** Players may refuse a picture that exceeds its level. */
function levelFor(width: number, height: number, fps: number): string {
  const blocks = Math.ceil(width / 16) * Math.ceil(height / 16);
  const enough = LEVELS.find(({ perPicture, perSecond }) => blocks <= perPicture && blocks * fps <= perSecond);
  return enough?.level ?? '5.2';
}

/** The address may be misleading, so the downloaded file is examined later. */
export function kindFromUrl(url: string | undefined): CardKind {
  const [path = ''] = (url ?? '').split(/[?#]/);
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  return VIDEO_EXT.has(extension) ? 'video' : 'image';
}

export function clampDurationSec(value: unknown, kind: CardKind): number {
  const seconds = positive(Number(value));
  if (seconds === undefined) return kind === 'image' ? DEFAULT_IMAGE_SEC : MAX_ITEM_SEC;
  return Math.min(MAX_ITEM_SEC, toHundredths(seconds));
}

/** As large as fits into the card, without distortion. */
export function fitInto({ width, height }: CardProfile): string {
  return `scale=${width}:${height}:force_original_aspect_ratio=decrease`;
}

/** In the middle of the card, between coloured bars. */
export function videoChain(profile: CardProfile): string {
  const { width, height, padColor, fps } = profile;
  return [
    fitInto(profile),
    `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:color=${padColor}`,
    'setsar=1',
    `fps=${fps}`,
    'format=yuv420p',
  ].join(',');
}

export function audioChain({ sampleRate }: CardProfile): string {
  return `aformat=sample_fmts=fltp:sample_rates=${sampleRate}:channel_layouts=stereo`;
}

export function anullsrc({ sampleRate }: CardProfile): string {
  return `anullsrc=channel_layout=stereo:sample_rate=${sampleRate}`;
}

/** One run of ffmpeg renders all images and videos of a card into a single clip. */
export function buildCardArgs(render: CardRender): string[] {
  const profile = resolveProfile(render.canvas);
  const items = render.items.map((item, at) => ({
    ...item,
    file: render.files[at] ?? '',
    seconds: clampDurationSec(item.durationSec, item.kind),
  }));
  const { sounds, soundInputs } = chooseSounds(items, profile, render.audio === true);
  const totalSec = items.reduce((sum, { seconds }) => sum + seconds, 0);
  return [
    ['-y', '-hide_banner', '-loglevel', 'error', '-nostdin'],
    items.flatMap(inputArgs),
    soundInputs,
    ['-filter_complex', filterGraph(items.length, sounds, profile, render.videoFilterSuffix?.trim() ?? '')],
    ['-map', '[v]', '-map', sounds.length > 0 ? '[a]' : `${items.length}:a`],
    encoderArgs(profile, totalSec, render.videoCodec),
    render.extraOutputArgs ?? [],
    ['-f', 'flv', render.outPath],
  ].flat();
}

/** With these settings, a clip can become part of the running program. */
export function encoderArgs(profile: CardProfile, seconds: number, videoCodec = 'libx264'): string[] {
  const { gop, fps, sampleRate, channels } = profile;
  return [
    ['-c:v', videoCodec, '-profile:v', profile.profile, '-level', profile.level, '-b:v', profile.videoBitrate],
    ['-g', `${gop}`, '-keyint_min', `${gop}`, '-r', `${fps}`, '-bf', '0'],
    ['-c:a', 'aac', '-b:a', profile.audioBitrate, '-ar', `${sampleRate}`, '-ac', `${channels}`],
    ['-shortest', '-t', `${Math.min(MAX_TOTAL_SEC, toHundredths(seconds))}`],
  ].flat();
}

interface CardInput extends CardItem {
  readonly file: string;
  readonly seconds: number;
}

function inputArgs({ kind, loop, seconds, file, maxPixels }: CardInput): string[] {
  const repeat = kind === 'image' ? ['-loop', '1'] : loop ? ['-stream_loop', '-1'] : [];
  const limit = maxPixels === undefined ? [] : ['-max_pixels', `${maxPixels}`];
  return [...repeat, ...limit, '-t', `${seconds}`, '-i', file];
}

/** Every card has a sound track, because a platform may end a stream without sound. */
function chooseSounds(items: readonly CardInput[], profile: CardProfile, hasSound: boolean) {
  const silence = ['-i', anullsrc(profile)];
  if (!hasSound) return { sounds: [], soundInputs: ['-f', 'lavfi', ...silence] };
  const silent = items.filter(({ kind, isSilent }) => kind === 'image' || isSilent);
  return {
    sounds: items.map((item, at) => (silent.includes(item) ? items.length + silent.indexOf(item) : at)),
    soundInputs: silent.flatMap(({ seconds }) => ['-f', 'lavfi', '-t', `${seconds}`, ...silence]),
  };
}

/**
 * The results of the filters are [v], the picture, and [a], the sound if the card has any. `suffix` is an additional
 * filter for the finished picture.
 */
function filterGraph(count: number, sounds: readonly number[], profile: CardProfile, suffix: string): string {
  const video = suffix === '' ? '[v]' : '[vmid]';
  const isSingle = count === 1;
  const chains = Array.from({ length: count }, (_, at) => {
    const picture = `[${at}:v]${videoChain(profile)}${isSingle ? video : `[v${at}]`}`;
    const sound = sounds[at];
    return sound === undefined
      ? picture
      : `${picture};[${sound}:a]${audioChain(profile)}${isSingle ? '[a]' : `[a${at}]`}`;
  });
  if (!isSingle) {
    const labels = Array.from({ length: count }, (_, at) => (sounds.length > 0 ? `[v${at}][a${at}]` : `[v${at}]`));
    const output = sounds.length > 0 ? `a=1${video}[a]` : `a=0${video}`;
    chains.push(`${labels.join('')}concat=n=${count}:v=1:${output}`);
  }
  if (suffix !== '') chains.push(`[vmid]${suffix}[v]`);
  return chains.join(';');
}

function positive(value: number | undefined): number | undefined {
  return value !== undefined && Number.isFinite(value) && value > 0 ? value : undefined;
}

function evenSide(value: number): number | undefined {
  const side = positive(value);
  return side && 2 * Math.ceil(Math.round(side) / 2);
}

function toHundredths(seconds: number): number {
  return Math.round(seconds * 100) / 100;
}

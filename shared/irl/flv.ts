/** Reads and writes FLV, the file format in which the app handles sound and pictures. */
import { parseSpsDimensions, parseSpsFrameRate, type PictureSize } from './h264-sps.ts';

export { parseSpsDimensions };

/** One frame of video or one piece of sound, called a tag in FLV files. */
export interface FlvTag {
  readonly kind: 'video' | 'audio';
  /** The data of the frame or the sound, exactly as an RTMP message carries it. */
  readonly payload: Uint8Array;
  /** When a player has to decode this data, in milliseconds since the start of the stream. */
  readonly timestamp: number;
}

export interface VideoClass {
  /** The name of the codec: "avc" for H.264, otherwise "id" and the number of the codec. */
  readonly codec: string;
  /**
   * Whether the data is marked as a key frame. H.264 headers are also marked as key frames, although they contain no
   * picture.
   */
  readonly keyframe: boolean;
  readonly sequenceHeader: boolean;
}

export interface AudioClass {
  /** The name of the codec: "aac" for AAC, otherwise "id" and the number of the codec, for example "id2". */
  readonly codec: string;
  readonly sequenceHeader: boolean;
}

export interface AvcConfig {
  readonly profile: number;
  readonly level: number;
  /** The part of the header that tells the size of the picture (the first "sequence parameter set" of H.264). */
  readonly sps: Uint8Array;
}

const TAG_HEADER_BYTES = 11;
const TAG_SIZE_BYTES = 4;
const MAX_TAG_DATA = 0xffffff;
const TAG_TYPE = { audio: 8, video: 9 };

const FILE_HEADER_BYTES = 9;
const SIGNATURE = [0x46, 0x4c, 0x56]; // The bytes are the letters "FLV".
const HAS_AUDIO_AND_VIDEO = 0x05;

const AVC = 7;
const AAC = 10;
const SPS_LENGTH_AT = 11;

export function classifyVideo(payload: Uint8Array): VideoClass {
  const first = payload[0] ?? 0;
  const codec = first & 0x0f;
  return {
    codec: codec === AVC ? 'avc' : `id${codec}`,
    keyframe: first >> 4 === 1,
    sequenceHeader: codec === AVC && payload[1] === 0,
  };
}

export function classifyAudio(payload: Uint8Array): AudioClass {
  const codec = (payload[0] ?? 0) >> 4;
  return { codec: codec === AAC ? 'aac' : `id${codec}`, sequenceHeader: codec === AAC && payload[1] === 0 };
}

/**
 * Returns the header for the sound that follows `payload`. If `payload` is itself a header, it replaces `header`.
 * Returns undefined for codecs without headers, such as MP3.
 */
export function audioHeaderAfter(header: Uint8Array | undefined, payload: Uint8Array): Uint8Array | undefined {
  const { codec, sequenceHeader } = classifyAudio(payload);
  if (sequenceHeader) return payload;
  return codec === 'aac' || payload.length === 0 ? header : undefined;
}

/** Reads the header of H.264 video. If the header is cut off, throws an error or returns a shortened `sps`. */
export function parseAvcConfig(payload: Uint8Array): AvcConfig {
  const view = viewOf(payload);
  const spsAt = SPS_LENGTH_AT + 2;
  const spsEnd = spsAt + view.getUint16(SPS_LENGTH_AT);
  return { profile: view.getUint8(6), level: view.getUint8(8), sps: copyOf(payload.subarray(spsAt, spsEnd)) };
}

/**
 * Returns the size of the picture that an H.264 header tells. Returns undefined if the data is no such header or can't
 * be read.
 */
export function pictureSizeIn(videoHeader: Uint8Array): PictureSize | undefined {
  return parseSpsDimensions(spsIn(videoHeader));
}

/** Returns the pictures per second that an H.264 header tells. Returns undefined if the header doesn't tell them. */
export function frameRateIn(videoHeader: Uint8Array): number | undefined {
  return parseSpsFrameRate(spsIn(videoHeader));
}

function spsIn(videoHeader: Uint8Array): Uint8Array | undefined {
  if (!classifyVideo(videoHeader).sequenceHeader) return undefined;
  try {
    return parseAvcConfig(videoHeader).sps;
  } catch {
    return undefined; // The header is cut off, so it tells nothing about the picture.
  }
}

export function avcConfigsMatch(a: AvcConfig | undefined, b: AvcConfig | undefined): boolean {
  if (!a || !b) return false;
  const sameBytes = a.sps.length === b.sps.length && a.sps.every((byte, at) => byte === b.sps[at]);
  return sameBytes && a.profile === b.profile && a.level === b.level;
}

/** Reads all frames and all sound of an FLV file, up to the first tag that is cut off. The data is copied. */
export function parseFlvFile(bytes: Uint8Array): FlvTag[] {
  return parseFlvTags(bytes, firstTagAt(bytes)).map((tag) => ({ ...tag, payload: copyOf(tag.payload) }));
}

/**
 * Reads an FLV file like `parseFlvFile`, but doesn't copy the data. The whole file stays in memory as long as one tag
 * is used.
 */
export function readFlvFile(bytes: Uint8Array): FlvTag[] {
  return parseFlvTags(bytes, firstTagAt(bytes));
}

function firstTagAt(bytes: Uint8Array): number {
  if (bytes.length < FILE_HEADER_BYTES || SIGNATURE.some((byte, at) => byte !== bytes[at])) {
    throw new Error('not an FLV file');
  }
  return viewOf(bytes).getUint32(5) + TAG_SIZE_BYTES;
}

/** Reads all tags that follow each other from the position `at` on. Their data is not copied. */
export function parseFlvTags(bytes: Uint8Array, at = 0): FlvTag[] {
  const view = viewOf(bytes);
  const tags: FlvTag[] = [];
  while (at + TAG_HEADER_BYTES <= bytes.length) {
    const type = view.getUint8(at);
    const dataAt = at + TAG_HEADER_BYTES;
    const dataEnd = dataAt + (view.getUint32(at) & MAX_TAG_DATA);
    if (dataEnd > bytes.length) break;
    const kind = type === TAG_TYPE.video ? 'video' : type === TAG_TYPE.audio ? 'audio' : undefined;
    if (kind) tags.push({ kind, payload: bytes.subarray(dataAt, dataEnd), timestamp: readTimestamp(view, at + 4) });
    at = dataEnd + TAG_SIZE_BYTES;
  }
  return tags;
}

export function writeFlvHeader(): Uint8Array {
  return Uint8Array.of(...SIGNATURE, 1, HAS_AUDIO_AND_VIDEO, 0, 0, 0, FILE_HEADER_BYTES, 0, 0, 0, 0);
}

/** Returns the bytes of a tag as they stand in a file. Throws if the FLV format can't hold the tag. */
export function writeFlvTag({ kind, payload, timestamp }: FlvTag): Uint8Array {
  if (!Object.hasOwn(TAG_TYPE, kind)) throw new Error(`writeFlvTag: unsupported kind ${String(kind)}`);
  if (!(payload instanceof Uint8Array)) throw new Error('writeFlvTag: payload must be a Buffer');
  if (payload.length > MAX_TAG_DATA) {
    throw new Error(`writeFlvTag: payload ${payload.length} exceeds the u24 dataSize field`);
  }
  const end = TAG_HEADER_BYTES + payload.length;
  const tag = new Uint8Array(end + TAG_SIZE_BYTES);
  const view = viewOf(tag);
  view.setUint32(0, (TAG_TYPE[kind] << 24) | payload.length);
  writeTimestamp(view, 4, Math.max(0, Math.round(timestamp)));
  tag.set(payload, TAG_HEADER_BYTES);
  view.setUint32(end, end);
  return tag;
}

/** Reads a timestamp. FLV stores its lowest 24 bits first, and then its highest 8 bits. */
function readTimestamp(view: DataView, at: number): number {
  return (view.getUint8(at + 3) << 24) | (view.getUint32(at) >>> 8);
}

function writeTimestamp(view: DataView, at: number, timestamp: number): void {
  view.setUint32(at, (timestamp << 8) | ((timestamp >>> 24) & 0xff));
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** Copies the bytes. `slice` would not copy them in Node.js, so that the whole file would stay in memory. */
function copyOf(bytes: Uint8Array): Uint8Array {
  return new Uint8Array(bytes);
}

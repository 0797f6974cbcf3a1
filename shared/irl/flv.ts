/** Reads and writes FLV, the file format in which the app handles sound and pictures. */
import type { Size } from '../streaming/canvas.ts';
import { parseSpsDimensions, parseSpsFrameRate } from './h264-sps.ts';

export { parseSpsDimensions };

/** One frame of video or one piece of sound, called a tag in FLV files. */
export interface FlvTag {
  readonly kind: 'video' | 'audio';
  /** Exactly as an RTMP message carries the data. */
  readonly payload: Uint8Array;
  /** When a player has to decode the data, in milliseconds since the start of the stream. */
  readonly timestamp: number;
}

export interface VideoClass {
  /** "avc" for H.264, otherwise "id" and the number of the codec. */
  readonly codec: string;
  /** Also true for H.264 headers, although they contain no picture. */
  readonly keyframe: boolean;
  readonly sequenceHeader: boolean;
}

export interface AudioClass {
  /** "aac" for AAC, otherwise "id" and the number of the codec, such as "id2". */
  readonly codec: string;
  readonly sequenceHeader: boolean;
}

export interface AvcConfig {
  readonly profile: number;
  readonly level: number;
  /** The first "sequence parameter set" of H.264, which tells the size of the picture. */
  readonly sps: Uint8Array;
}

const TAG_HEADER_BYTES = 11;
const TAG_SIZE_BYTES = 4;
const MAX_TAG_DATA = 0xffffff;
const TAG_TYPE = { audio: 8, video: 9 };

const FILE_HEADER_BYTES = 9;
const SIGNATURE = [0x46, 0x4c, 0x56]; // "FLV"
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

/** The header for the sound that follows `payload`. Undefined for codecs without headers, such as MP3. */
export function audioHeaderAfter(header: Uint8Array | undefined, payload: Uint8Array): Uint8Array | undefined {
  const { codec, sequenceHeader } = classifyAudio(payload);
  if (sequenceHeader) return payload;
  return codec === 'aac' || payload.length === 0 ? header : undefined;
}

/** If the header is cut off, throws an error or returns a shortened `sps`. */
export function parseAvcConfig(payload: Uint8Array): AvcConfig {
  const view = viewOf(payload);
  const spsAt = SPS_LENGTH_AT + 2;
  const spsEnd = spsAt + view.getUint16(SPS_LENGTH_AT);
  return { profile: view.getUint8(6), level: view.getUint8(8), sps: copyOf(payload.subarray(spsAt, spsEnd)) };
}

/** Undefined if the data is no H.264 header or can't be read. */
export function pictureSizeIn(videoHeader: Uint8Array): Size | undefined {
  return parseSpsDimensions(spsIn(videoHeader));
}

/** Undefined if the data is no H.264 header, or if the header doesn't tell the frame rate. */
export function frameRateIn(videoHeader: Uint8Array): number | undefined {
  return parseSpsFrameRate(spsIn(videoHeader));
}

function spsIn(videoHeader: Uint8Array): Uint8Array | undefined {
  if (!classifyVideo(videoHeader).sequenceHeader) return undefined;
  try {
    return parseAvcConfig(videoHeader).sps;
  } catch {
    return undefined; // The header is cut off.
  }
}

export function avcConfigsMatch(a: AvcConfig | undefined, b: AvcConfig | undefined): boolean {
  if (!a || !b) return false;
  const sameBytes = a.sps.length === b.sps.length && a.sps.every((byte, at) => byte === b.sps[at]);
  return sameBytes && a.profile === b.profile && a.level === b.level;
}

/** Reads up to the first tag that is cut off, and copies the data. */
export function parseFlvFile(bytes: Uint8Array): FlvTag[] {
  return parseFlvTags(bytes, firstTagAt(bytes)).map((tag) => ({ ...tag, payload: copyOf(tag.payload) }));
}

/** Doesn't copy the data, so the whole file stays in memory as long as one tag is used. */
export function readFlvFile(bytes: Uint8Array): FlvTag[] {
  return parseFlvTags(bytes, firstTagAt(bytes));
}

function firstTagAt(bytes: Uint8Array): number {
  if (bytes.length < FILE_HEADER_BYTES || SIGNATURE.some((byte, at) => byte !== bytes[at])) {
    throw new Error('not an FLV file');
  }
  return viewOf(bytes).getUint32(5) + TAG_SIZE_BYTES;
}

/** Doesn't copy the data. */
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

/** Throws if the FLV format can't hold the tag. */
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

/** FLV stores the lowest 24 bits of a timestamp first, and then its highest 8 bits. */
function readTimestamp(view: DataView, at: number): number {
  return (view.getUint8(at + 3) << 24) | (view.getUint32(at) >>> 8);
}

function writeTimestamp(view: DataView, at: number, timestamp: number): void {
  view.setUint32(at, (timestamp << 8) | ((timestamp >>> 24) & 0xff));
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** `slice` would not copy the bytes of a Node.js buffer, so that the whole file would stay in memory. */
function copyOf(bytes: Uint8Array): Uint8Array {
  return new Uint8Array(bytes);
}

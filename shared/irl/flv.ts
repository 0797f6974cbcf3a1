/** Reads and writes FLV: what a tag carries, the decoder configuration in it, whole files and single tags. */
import { parseSpsDimensions, parseSpsFrameRate, type PictureSize } from './h264-sps.ts';

export { parseSpsDimensions };

/** A video or audio tag: the unit in which the switcher, the delay and the card clips handle a program. */
export interface FlvTag {
  readonly kind: 'video' | 'audio';
  /** The tag's body, exactly as an RTMP video or audio message carries it. */
  readonly payload: Uint8Array;
  /** Decode time in ms. */
  readonly timestamp: number;
}

export interface VideoClass {
  /** "avc", or "id" and the number of any other codec. */
  readonly codec: string;
  /** An AVC sequence header counts as a key frame too. */
  readonly keyframe: boolean;
  readonly sequenceHeader: boolean;
}

export interface AudioClass {
  /** "aac", or "id" and the number of any other codec. */
  readonly codec: string;
  readonly sequenceHeader: boolean;
}

export interface AvcConfig {
  readonly profile: number;
  readonly level: number;
  /** The first sequence parameter set, with its NAL header. */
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

/** The sound's sequence header after this tag. It's undefined after a codec without such a header, such as MP3. */
export function audioHeaderAfter(header: Uint8Array | undefined, payload: Uint8Array): Uint8Array | undefined {
  const { codec, sequenceHeader } = classifyAudio(payload);
  if (sequenceHeader) return payload;
  return codec === 'aac' || payload.length === 0 ? header : undefined;
}

/** Reads the body of an AVC sequence header. Throws when it ends before its first parameter set. */
export function parseAvcConfig(payload: Uint8Array): AvcConfig {
  const view = viewOf(payload);
  const spsAt = SPS_LENGTH_AT + 2;
  const spsEnd = spsAt + view.getUint16(SPS_LENGTH_AT);
  return { profile: view.getUint8(6), level: view.getUint8(8), sps: copyOf(payload.subarray(spsAt, spsEnd)) };
}

/** The size of the pictures that follow this sequence header; undefined if it can't be read or isn't H.264. */
export function pictureSizeIn(videoHeader: Uint8Array): PictureSize | undefined {
  return parseSpsDimensions(spsIn(videoHeader));
}

/** The pictures per second that this sequence header names; undefined if it names none. */
export function frameRateIn(videoHeader: Uint8Array): number | undefined {
  return parseSpsFrameRate(spsIn(videoHeader));
}

function spsIn(videoHeader: Uint8Array): Uint8Array | undefined {
  if (!classifyVideo(videoHeader).sequenceHeader) return undefined;
  try {
    return parseAvcConfig(videoHeader).sps;
  } catch {
    return undefined; // The header was cut off before its parameter set.
  }
}

export function avcConfigsMatch(a: AvcConfig | undefined, b: AvcConfig | undefined): boolean {
  if (!a || !b) return false;
  const sameBytes = a.sps.length === b.sps.length && a.sps.every((byte, at) => byte === b.sps[at]);
  return sameBytes && a.profile === b.profile && a.level === b.level;
}

/** The video and audio tags of a whole file, up to the first one that is cut off. Their payloads are copies. */
export function parseFlvFile(bytes: Uint8Array): FlvTag[] {
  return parseFlvTags(bytes, firstTagAt(bytes)).map((tag) => ({ ...tag, payload: copyOf(tag.payload) }));
}

/** Like `parseFlvFile`, but without copies: each tag keeps the whole file in memory. */
export function readFlvFile(bytes: Uint8Array): FlvTag[] {
  return parseFlvTags(bytes, firstTagAt(bytes));
}

function firstTagAt(bytes: Uint8Array): number {
  if (bytes.length < FILE_HEADER_BYTES || SIGNATURE.some((byte, at) => byte !== bytes[at])) {
    throw new Error('not an FLV file');
  }
  return viewOf(bytes).getUint32(5) + TAG_SIZE_BYTES;
}

/** The tags that stand one after the other from `at` on. They share the memory of `bytes`. */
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

/** The bytes of one tag in a file. Throws if the format can't hold the tag. */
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

/** FLV stores the low 24 bits of a time first, then the high 8. */
function readTimestamp(view: DataView, at: number): number {
  return (view.getUint8(at + 3) << 24) | (view.getUint32(at) >>> 8);
}

function writeTimestamp(view: DataView, at: number, timestamp: number): void {
  view.setUint32(at, (timestamp << 8) | ((timestamp >>> 24) & 0xff));
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** `slice` won't do: on Node's Buffer it gives a view, which would keep the whole file in memory. */
function copyOf(bytes: Uint8Array): Uint8Array {
  return new Uint8Array(bytes);
}

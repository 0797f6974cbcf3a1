/** Reads the size and the frame rate of a video from its H.264 header (the "sequence parameter set", SPS). */
import type { Size } from '../streaming/canvas.ts';

const MAX_SIDE = 8192;
/** Some encoders write a number that has nothing to do with their frame rate. */
const USUAL_FPS = { least: 5, most: 120 };
const OWN_PIXEL_SHAPE = 255;
const PROFILES_WITH_CHROMA = new Set([100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135]);

/** Undefined if the header can't be read. The header's type byte has to come first. */
export function parseSpsDimensions(sps: Uint8Array | undefined): Size | undefined {
  const size = read(sps, readSize);
  return size && [size.width, size.height].every((side) => side > 0 && side <= MAX_SIDE) ? size : undefined;
}

/** Undefined if the encoder doesn't tell the frame rate. */
export function parseSpsFrameRate(sps: Uint8Array | undefined): number | undefined {
  const fps = read(sps, (bits) => {
    readSize(bits);
    return readFrameRate(bits);
  });
  return fps !== undefined && fps >= USUAL_FPS.least && fps <= USUAL_FPS.most ? fps : undefined;
}

function read<T>(sps: Uint8Array | undefined, readFrom: (bits: BitReader) => T): T | undefined {
  if (!sps || sps.length < 4) return undefined;
  try {
    return readFrom(new BitReader(withoutEmulationPrevention(sps.subarray(1))));
  } catch (error) {
    if (error instanceof EndOfBits) return undefined;
    throw error;
  }
}

/** The fields come in the order of the standard ITU-T H.264, section 7.3.2.1.1. Most of them are skipped. */
function readSize(bits: BitReader): Size {
  const profile = bits.unsigned(8);
  bits.unsigned(16); // constraint flags and level
  bits.golomb(); // seq_parameter_set_id
  if (PROFILES_WITH_CHROMA.has(profile)) skipChromaFields(bits);
  bits.golomb(); // log2_max_frame_num
  skipPictureOrder(bits);
  bits.golomb(); // max_num_ref_frames
  bits.flag(); // gaps_in_frame_num_value_allowed
  const widthInBlocks = bits.golomb() + 1;
  const heightInUnits = bits.golomb() + 1;
  const fieldsPerFrame = bits.flag() ? 1 : 2;
  if (fieldsPerFrame === 2) bits.flag(); // mb_adaptive_frame_field
  bits.flag(); // direct_8x8_inference
  const [left, right, top, bottom] = bits.flag()
    ? [bits.golomb(), bits.golomb(), bits.golomb(), bits.golomb()]
    : [0, 0, 0, 0];
  return {
    width: widthInBlocks * 16 - 2 * (left + right),
    height: fieldsPerFrame * (heightInUnits * 16 - 2 * (top + bottom)),
  };
}

/** The optional fields after the size come in the order of the standard ITU-T H.264, section E.1.1. */
function readFrameRate(bits: BitReader): number | undefined {
  if (!bits.flag()) return undefined;
  if (bits.flag() && bits.unsigned(8) === OWN_PIXEL_SHAPE) bits.unsigned(32);
  if (bits.flag()) bits.flag(); // overscan_appropriate
  if (bits.flag()) {
    bits.unsigned(4); // video_format and video_full_range
    if (bits.flag()) bits.unsigned(24); // description of the colours
  }
  if (bits.flag()) {
    bits.golomb(); // chroma_sample_loc_type, which exists twice
    bits.golomb();
  }
  if (!bits.flag()) return undefined;
  const ticksPerField = bits.unsigned(32);
  return bits.unsigned(32) / ticksPerField / 2;
}

function skipChromaFields(bits: BitReader): void {
  const isFullChroma = bits.golomb() === 3;
  if (isFullChroma) bits.flag(); // separate_colour_plane
  bits.golomb(); // bit_depth_luma
  bits.golomb(); // bit_depth_chroma
  bits.flag(); // qpprime_y_zero_transform_bypass
  if (!bits.flag()) return;
  for (let list = 0; list < (isFullChroma ? 12 : 8); list++) {
    if (bits.flag()) skipScalingList(bits, list < 6 ? 16 : 64);
  }
}

function skipScalingList(bits: BitReader, length: number): void {
  let last = 8;
  let next = 8;
  for (let entry = 0; entry < length; entry++) {
    if (next !== 0) next = (last + bits.signedGolomb() + 256) % 256;
    if (next !== 0) last = next;
  }
}

function skipPictureOrder(bits: BitReader): void {
  const type = bits.golomb();
  if (type === 0) bits.golomb(); // log2_max_pic_order_cnt_lsb
  if (type !== 1) return;
  bits.flag(); // delta_pic_order_always_zero
  bits.golomb(); // offset_for_non_ref_pic
  bits.golomb(); // offset_for_top_to_bottom_field
  for (let left = bits.golomb(); left > 0; left--) bits.golomb(); // offset_for_ref_frame
}

/** Encoders insert a 3 after two zeros, wherever the data would otherwise look like the start of a new section. */
function withoutEmulationPrevention(data: Uint8Array): Uint8Array {
  return data.filter((byte, at) => {
    const next = data[at + 1];
    const isInserted = byte === 3 && data[at - 1] === 0 && data[at - 2] === 0 && (next === undefined || next <= 3);
    return !isInserted;
  });
}

class EndOfBits extends Error {}

class BitReader {
  readonly #bytes: Uint8Array;
  #at = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  flag(): boolean {
    const byte = this.#bytes[this.#at >> 3];
    if (byte === undefined) throw new EndOfBits();
    return ((byte >> (7 - (this.#at++ & 7))) & 1) === 1;
  }

  unsigned(length: number): number {
    let value = 0;
    for (let bit = 0; bit < length; bit++) value = value * 2 + Number(this.flag());
    return value;
  }

  golomb(): number {
    let zeros = 0;
    while (!this.flag()) zeros++;
    if (zeros > 31) throw new EndOfBits();
    return 2 ** zeros - 1 + this.unsigned(zeros);
  }

  signedGolomb(): number {
    const code = this.golomb();
    return code % 2 === 1 ? (code + 1) / 2 : -code / 2;
  }
}

/**
 * Compares a banner with many places in a game's picture, 16 pixels at a time with WebAssembly. If a web page forbids
 * WebAssembly, the slower function `plainSums` is used instead.
 */
import { isBytes, type GrayImage } from '../picture.ts';
import type { Reach, ReadTemplate, SumsAt } from './score.ts';
import { SUMS_CODE } from './sums-code.ts';

const LANES = 8;
/** In units of 16 bits: the brightness of 8 pixels, followed by 8 values that tell which of the pixels to compare. */
const GROUP_WORDS = 2 * LANES;
/** How many pixels are handled at a time. Each row is filled up to a multiple of this number. */
const STEP = 2 * LANES;
/** In pixels. The sums for a wider banner could need more than 16 bits. */
const MAX_WIDTH = 2048;
const OUT_BYTES = 32;
const PAGE_BYTES = 64 * 1024;
/** WebAssembly never gives memory back. What needs more memory is left to the slower function `plainSums`. */
const MAX_BYTES = 4 * 1024 * 1024;

interface SumsCode {
  readonly memory: WebAssembly.Memory;
  readonly sums: (place: number, stride: number, template: number, width: number, height: number, out: number) => void;
}

let code: SumsCode | null | undefined;

/** Undefined if WebAssembly can't be used, or if there are too few places for it to be faster. */
export function fastSums(image: GrayImage, template: ReadTemplate, across: Reach, down: Reach): SumsAt | undefined {
  const { w, h } = template;
  const places = (across.last - across.first + 1) * (down.last - down.first + 1);
  const areBytes = isBytes(image.data) && isBytes(template.data) && image.data.length >= image.w * image.h;
  if (places < 4 || !areBytes) return undefined;
  const width = Math.ceil(w / STEP) * STEP;
  const stride = across.last - across.first + w;
  const pictureAt = OUT_BYTES + width * h * 4;
  // The WebAssembly code may read up to `STEP` bytes beyond the end of the picture.
  const bytes = pictureAt + stride * (down.last - down.first + h) + STEP;
  if (width > MAX_WIDTH || bytes > MAX_BYTES) return undefined;
  code = code === undefined ? compile() : code;
  if (!code) return undefined;
  const { memory, sums } = code;
  const missing = bytes - memory.buffer.byteLength;
  if (missing > 0) memory.grow(Math.ceil(missing / PAGE_BYTES));

  layTemplate(template, width, new Int16Array(memory.buffer, OUT_BYTES, width * h * 2));
  const picture = new Uint8Array(memory.buffer, pictureAt);
  for (let y = down.first, to = 0; y < down.last + h; y++, to += stride) {
    const from = y * image.w + across.first;
    picture.set(image.data.subarray(from, from + stride), to);
  }
  const out = new Float64Array(memory.buffer, 0, 3);
  return (x, y) => {
    sums(pictureAt + (y - down.first) * stride + x - across.first, stride, OUT_BYTES, width, h, 0);
    return { image: out[0] ?? NaN, squares: out[1] ?? NaN, products: out[2] ?? NaN };
  };
}

function layTemplate({ data, mask, w, h }: ReadTemplate, width: number, words: Int16Array): void {
  words.fill(0);
  for (let y = 0, index = 0; y < h; y++) {
    for (let x = 0; x < w; x++, index++) {
      if (mask && !mask[index]) continue;
      const at = ((y * width + x) >> 3) * GROUP_WORDS + (x & 7);
      words[at] = data[index] ?? 0;
      words[at + LANES] = -1;
    }
  }
}

function compile(): SumsCode | null {
  try {
    const bytes = Uint8Array.from(atob(SUMS_CODE), (char) => char.charCodeAt(0));
    return new WebAssembly.Instance(new WebAssembly.Module(bytes)).exports as unknown as SumsCode;
  } catch {
    return null; // The page or the browser forbids WebAssembly.
  }
}

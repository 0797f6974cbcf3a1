/** Small pieces of video and sound for tests, with real H.264 headers for any size of the picture. */
import type { FlvTag } from '../flv.ts';

export const KEYFRAME = [0x17, 1];
export const FRAME = [0x27, 1];
export const SOUND = [0xaf, 1];
export const SOUND_HEADER = Uint8Array.of(0xaf, 0, 0x11, 0x90);

export function body(start: readonly number[], length = 40): Uint8Array {
  const bytes = new Uint8Array(length);
  bytes.set(start);
  return bytes;
}

export const keyframe = (timestamp: number, length?: number): FlvTag => tag('video', timestamp, body(KEYFRAME, length));
export const frame = (timestamp: number): FlvTag => tag('video', timestamp, body(FRAME));
export const sound = (timestamp: number): FlvTag => tag('audio', timestamp, body(SOUND));

export function tag(kind: FlvTag['kind'], timestamp: number, payload: Uint8Array): FlvTag {
  return { kind, timestamp, payload };
}

export function videoHeader(width: number, height: number): Uint8Array {
  const sps = bytesOf(`01100111 ${spsBits(width, height)}`);
  return Uint8Array.of(0x17, 0, 0, 0, 0, 1, 66, 0, 31, 0xff, 0xe1, 0, sps.length, ...sps);
}

/** As a text of zeros and ones. */
function spsBits(width: number, height: number): string {
  const blocks = [width, height].map((side) => Math.ceil(side / 16));
  const crop = [width, height].map((side, at) => ((blocks[at] ?? 0) * 16 - side) / 2);
  const [across = 0, down = 0] = blocks;
  const [right = 0, bottom = 0] = crop;
  const size = `${golomb(across - 1)} ${golomb(down - 1)} 1 1`;
  return `01000010 00000000 00011111 1 1 ${golomb(2)} ${golomb(1)} 0 ${size} 1 1 ${golomb(right)} 1 ${golomb(bottom)} 0 1`;
}

/** The code in which H.264 headers write numbers (Exp-Golomb), as a text of zeros and ones. */
export function golomb(value: number): string {
  const binary = (value + 1).toString(2);
  return '0'.repeat(binary.length - 1) + binary;
}

export function bytesOf(bits: string): Uint8Array {
  const packed = bits.replaceAll(' ', '');
  return Uint8Array.from(packed.match(/.{1,8}/g) ?? [], (byte) => Number.parseInt(byte.padEnd(8, '0'), 2));
}

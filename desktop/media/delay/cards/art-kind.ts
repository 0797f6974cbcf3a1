/**
 * Tells by its first bytes what a downloaded file is. ffmpeg itself opens anything, a playlist of the PC's private files
 * included, so only pictures and clips get that far.
 */

export type ArtKind = 'image' | 'animation' | 'video';

/** Each holds from the very first byte on: a playlist may have any bytes further on, in a comment. */
const SIGNATURES: readonly (readonly [ArtKind, start: string, further?: string, offset?: number])[] = [
  ['image', '\x89PNG'],
  ['image', '\xff\xd8\xff'],
  ['animation', 'GIF8'],
  ['image', 'RIFF', 'WEBP', 8],
  ['image', 'BM'],
  ['image', 'II*\0'],
  ['image', 'MM\0*'],
  ['animation', '\0\0', 'ftypavi', 4],
  ['video', '\0\0', 'ftyp', 4],
  ['video', '\x1a\x45\xdf\xa3'],
  ['video', 'RIFF', 'AVI ', 8],
  ['video', 'FLV'],
  ['video', 'G', 'G', 188],
  ['video', '\0\0\x01\xba'],
];

/** None for anything else. */
export function artKind(firstBytes: Uint8Array): ArtKind | undefined {
  const text = Buffer.from(firstBytes).toString('latin1');
  const isOf = (start: string, further = '', offset = 0) => text.startsWith(start) && text.startsWith(further, offset);
  return SIGNATURES.find(([, ...signature]) => isOf(...signature))?.[0];
}

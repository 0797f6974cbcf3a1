/**
 * Tells by its first bytes what a downloaded file is. ffmpeg itself opens anything, a playlist of the PC's private files
 * included, so only pictures and clips get that far.
 */

export type ArtKind = 'image' | 'animation' | 'video';

const SIGNATURES: readonly (readonly [ArtKind, offset: number, bytes: string])[] = [
  ['image', 0, '\x89PNG'],
  ['image', 0, '\xff\xd8\xff'],
  ['animation', 0, 'GIF8'],
  ['image', 8, 'WEBP'],
  ['image', 0, 'BM'],
  ['image', 0, 'II*\0'],
  ['image', 0, 'MM\0*'],
  ['animation', 4, 'ftypavi'],
  ['video', 4, 'ftyp'],
  ['video', 0, '\x1a\x45\xdf\xa3'],
  ['video', 8, 'AVI '],
  ['video', 0, 'FLV'],
  ['video', 188, 'G'],
  ['video', 0, '\0\0\x01\xba'],
];

/** None for anything else. */
export function artKind(firstBytes: Uint8Array): ArtKind | undefined {
  const text = Buffer.from(firstBytes).toString('latin1');
  return SIGNATURES.find(([, offset, bytes]) => text.startsWith(bytes, offset))?.[0];
}

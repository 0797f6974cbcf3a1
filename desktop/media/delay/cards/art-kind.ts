/** Only pictures and clips may reach ffmpeg: a downloaded playlist could make it show private files of this PC. */

export type ArtKind = 'image' | 'animation' | 'video';

/**
 * The bytes must stand at their exact places. A playlist that contains them elsewhere, for example in a comment, must
 * not pass as a picture.
 */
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

export function artKind(firstBytes: Uint8Array): ArtKind | undefined {
  const text = Buffer.from(firstBytes).toString('latin1');
  const isOf = (start: string, further = '', offset = 0) => text.startsWith(start) && text.startsWith(further, offset);
  return SIGNATURES.find(([, ...signature]) => isOf(...signature))?.[0];
}

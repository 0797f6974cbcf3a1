/**
 * Tells by the first bytes of a downloaded file whether it is a picture or a clip. The app gives no other files to
 * ffmpeg, because a downloaded playlist could make ffmpeg show private files of this PC.
 */

export type ArtKind = 'image' | 'animation' | 'video';

/**
 * The bytes by which the app recognises each file format, and the places where these bytes must stand. A playlist that
 * contains the same bytes elsewhere, for example in a comment, must not pass as a picture.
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

/** Tells whether a file is an image, an animation or a video. Returns undefined for any other file. */
export function artKind(firstBytes: Uint8Array): ArtKind | undefined {
  const text = Buffer.from(firstBytes).toString('latin1');
  const isOf = (start: string, further = '', offset = 0) => text.startsWith(start) && text.startsWith(further, offset);
  return SIGNATURES.find(([, ...signature]) => isOf(...signature))?.[0];
}

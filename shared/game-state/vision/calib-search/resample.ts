/** Resizes a picture by copying or leaving out pixels. Smoother methods would make banners harder to recognise. */
import { readFinite } from '../numbers.ts';
import { MAX_PIXELS, type PixelRect, readPicture, type Template } from '../picture.ts';

export interface Resampled {
  readonly data: Uint8ClampedArray;
  readonly w: number;
  readonly h: number;
  readonly mask: Uint8ClampedArray | null;
}

/** The picture becomes smaller if `sx` and `sy` are above 1. Returns null if the new size isn't possible. */
export function resampleNearest(img: unknown, sx: unknown, sy: unknown): Resampled | null {
  const picture = readPicture(img);
  const [scaleX, scaleY] = [readFinite(sx), readFinite(sy)];
  if (!picture || !(scaleX > 0 && scaleY > 0)) return null;
  const size = resampledSize(picture, scaleX, scaleY);
  if (!(size.w >= 1 && size.h >= 1 && size.w * size.h <= MAX_PIXELS)) return null;
  return resamplePiece(picture, scaleX, scaleY, { x: 0, y: 0, ...size });
}

export function resampledSize({ w, h }: Pick<Template, 'w' | 'h'>, scaleX: number, scaleY: number) {
  return { w: Math.floor(w / scaleX), h: Math.floor(h / scaleY) };
}

/** `piece` is a place in the resized picture. */
export function resamplePiece(picture: Template, scaleX: number, scaleY: number, piece: PixelRect): Resampled {
  const { w, h } = piece;
  const columns = nearest(piece.x, w, scaleX, picture.w);
  const rows = nearest(piece.y, h, scaleY, picture.h);
  const pick = (from: ArrayLike<number>) => {
    const to = new Uint8ClampedArray(w * h);
    let at = 0;
    for (const row of rows) {
      const start = row * picture.w;
      for (let x = 0; x < w; x++) to[at++] = from[start + (columns[x] ?? 0)] ?? 0;
    }
    return to;
  };
  return { data: pick(picture.data), w, h, mask: picture.mask ? pick(picture.mask) : null };
}

function nearest(first: number, count: number, scale: number, size: number): Int32Array {
  return Int32Array.from({ length: count }, (_, index) => Math.min(Math.round((first + index) * scale), size - 1));
}

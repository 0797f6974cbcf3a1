/** Compares a banner with one place in a game's picture at a time, in plain JavaScript. */
import type { GrayImage } from '../picture.ts';
import type { ReadTemplate, SumsAt } from './score.ts';

export function plainSums(image: GrayImage, template: ReadTemplate): SumsAt {
  const { data, mask, w, h } = template;
  return (left, top) => {
    let [sum, squares, products] = [0, 0, 0];
    for (let y = 0, index = 0; y < h; y++) {
      for (let at = (top + y) * image.w + left, end = at + w; at < end; at++, index++) {
        if (mask && !mask[index]) continue;
        const level = image.data[at];
        // A pixel is missing in the game's picture, so the place can't be compared.
        if (level === undefined) return { image: NaN, squares: NaN, products: NaN };
        sum += level;
        squares += level * level;
        products += level * (data[index] ?? NaN);
      }
    }
    return { image: sum, squares, products };
  };
}

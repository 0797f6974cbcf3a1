/** Compares a banner with places in a game's picture, and stops when the allowed amount of work is done. */
import type { Template } from '../picture.ts';
import type * as correlation from '../vision-zncc.ts';
import { resamplePiece, resampledSize } from './resample.ts';

/** The game's picture in another size. */
export interface View {
  readonly scaleX: number;
  readonly scaleY: number;
  readonly w: number;
  readonly h: number;
}

/** The positions to compare: every `step` pixels, up to `radius` away from the middle (`x`, `y`). */
export interface Square {
  readonly x: number;
  readonly y: number;
  readonly radius: number;
  readonly step: number;
}

export interface Found {
  readonly r: number;
  readonly x: number;
  readonly y: number;
}

type Correlation = Pick<typeof correlation, 'znccAt' | 'znccScan'>;

export function createSearch({ znccAt, znccScan }: Correlation, picture: Template, budget: number) {
  const spent = { pixelOps: 0, placements: 0, budgetExhausted: false };

  function charge(cost: number): boolean {
    const isAffordable = spent.pixelOps + cost <= budget;
    if (isAffordable) spent.pixelOps += cost;
    else spent.budgetExhausted = true;
    return isAffordable;
  }

  /** Returns how many of the positions the budget still allows, at `cost` pixels each, and charges them. */
  function payFor(placements: number, cost: number): number {
    const paid = Math.min(placements, Math.floor((budget - spent.pixelOps) / cost));
    if (paid < placements) spent.budgetExhausted = true;
    spent.pixelOps += paid * cost;
    spent.placements += paid;
    return paid;
  }

  return {
    spent,
    charge,

    view(scaleX: number, scaleY: number): View | undefined {
      const size = resampledSize(picture, scaleX, scaleY);
      return size.w >= 1 && size.h >= 1 && charge(size.w * size.h) ? { scaleX, scaleY, ...size } : undefined;
    },

    /** Returns the most similar position, or undefined if no position could be compared. */
    best(view: View, template: Template, square: Square, isExact = false): Found | undefined {
      const { radius, step } = square;
      const columns = places(square.x, radius, step, view.w - template.w);
      const rows = places(square.y, radius, step, view.h - template.h);
      const all = columns.length * rows.length;
      const scored = payFor(all, template.w * template.h);
      if (scored === 0) return undefined;
      const [left = 0, top = 0] = [columns[0], rows[0]];
      const size = { w: (columns.at(-1) ?? 0) - left + template.w, h: (rows.at(-1) ?? 0) - top + template.h };
      const piece = resamplePiece(picture, view.scaleX, view.scaleY, { x: left, y: top, ...size });
      if (scored === all) {
        // If no position looks similar to `template`, `znccScan` returns the middle of the square.
        const { r, dx, dy } = znccScan(piece, template, square.x - left, square.y - top, radius, step);
        if (r > 0 || !isExact) return { r, x: square.x + dx, y: square.y + dy };
      }
      const finds = Array.from({ length: scored }, (_, index) => {
        const x = columns[index % columns.length] ?? 0;
        const y = rows[Math.floor(index / columns.length)] ?? 0;
        return { r: znccAt(piece, template, x - left, y - top), x, y };
      });
      return highest(finds);
    },
  };
}

export type Search = ReturnType<typeof createSearch>;

/** If several have the highest score `r`, the first of them counts. */
export function highest<Scored extends { readonly r: number }>(all: readonly Scored[]): Scored | undefined {
  return all.reduce<Scored | undefined>((best, next) => (best && best.r >= next.r ? best : next), undefined);
}

function places(middle: number, radius: number, step: number, room: number): number[] {
  const count = Math.floor((2 * radius) / step) + 1;
  return Array.from({ length: count }, (_, index) => middle - radius + index * step).filter(
    (place) => place >= 0 && place <= room,
  );
}

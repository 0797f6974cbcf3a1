/**
 * Searches a game's picture for a banner whose size on the screen isn't known: first roughly everywhere, then in more
 * sizes near the best result, and finally pixel by pixel.
 */
import { recordOf } from '../../../outside-data.ts';
import { readNumber } from '../numbers.ts';
import { readPicture, type Template } from '../picture.ts';
import * as correlation from '../vision-zncc.ts';
import {
  COARSE_RUNGS,
  COARSE_SHARE,
  DECIMATE_TARGET_PX,
  FINE_RUNG_SPAN,
  MARGIN_NEIGHBOURHOOD,
  MAX_DECIMATE,
  WIDE_SCAN_PIXEL_BUDGET,
} from './constants.ts';
import { rungOf, RUNGS, toThousandths } from './ladder.ts';
import { resampleNearest } from './resample.ts';
import { createSearch, highest, type Found, type Search } from './search.ts';

export interface WideScanOptions {
  /** How many pixels the search may compare and copy. */
  readonly budget?: number;
  /** Whether the banner's width and height may be stretched differently. */
  readonly perAxis?: boolean;
  /** How many times smaller the pictures are made for the rough pass. Chosen by the search if left out. */
  readonly decimate?: number;
}

export interface WideScanResult {
  /** Whether any place in the picture resembles the banner at all. */
  readonly ok: boolean;
  readonly scaleX: number;
  readonly scaleY: number;
  /** From the left edge of the game's picture, in pixels. */
  readonly dx: number;
  readonly dy: number;
  readonly r: number;
  /** How much better the banner matches in this size than in clearly different sizes. */
  readonly margin: number;
  readonly pixelOps: number;
  readonly budget: number;
  readonly budgetExhausted: boolean;
  readonly decimate: number;
  /** The rough pass tries only every `stride`th position of the reduced picture. */
  readonly stride: number;
  readonly placements: number;
}

interface Find extends Found {
  readonly scaleX: number;
  readonly scaleY: number;
}

/** The rough pass makes the pictures `decimate` times smaller, and tries only every `stride`th position. */
interface Grain {
  readonly decimate: number;
  readonly stride: number;
}

const MAX_STRIDE = 64;

/** In a web page, the script `vision-zncc` may be missing, so its functions can be undefined. */
const { znccAt, znccScan }: Partial<typeof correlation> = correlation;

export function wideScan(frame: unknown, template: unknown, opts?: WideScanOptions): WideScanResult {
  const { budget: given, perAxis, decimate: forced } = recordOf(opts);
  const budget = Number.isFinite(given) && Number(given) > 0 ? Number(given) : WIDE_SCAN_PIXEL_BUDGET;
  const nothing = { scaleX: 1, scaleY: 1, dx: 0, dy: 0, r: 0, margin: 0 };
  const grain = { decimate: 1, stride: 1 };
  const [picture, sought] = [readPicture(frame), readPicture(template)];
  if (!picture || !sought || !znccAt || !znccScan) {
    return { ok: false, ...nothing, pixelOps: 0, budget, budgetExhausted: false, ...grain, placements: 0 };
  }
  const search = createSearch({ znccAt, znccScan }, picture, budget);
  const answer = (found?: Partial<typeof nothing>): WideScanResult => ({
    ok: found !== undefined,
    ...nothing,
    ...found,
    ...search.spent,
    budget,
    ...grain,
  });

  grain.decimate = decimationOf(sought, forced);
  const small = shrink(search, sought, grain.decimate);
  if (!small) return answer();
  const pairs = coarsePairs(perAxis !== false);
  grain.stride = strideFor(picture, small, grain.decimate, pairs.length, budget);
  const coarse = findCoarsely(search, small, pairs, grain);
  if (!coarse) return answer();
  const scales = findScale(search, sought, coarse, grain, perAxis !== false);
  const winner = highest(scales);
  if (!winner || winner.r <= 0) return answer(inPicture(coarse));
  const margin = marginOf(winner, scales);
  return answer({ ...inPicture(findPlace(search, sought, winner, grain)), margin });
}

/** Turns a position in the resized picture into one in the original picture. */
function inPicture({ scaleX, scaleY, r, x, y }: Find) {
  return { scaleX, scaleY, r, dx: Math.round(x * scaleX), dy: Math.round(y * scaleY) };
}

function decimationOf({ w, h }: Template, forced: unknown): number {
  const whole = Math.trunc(readNumber(forced));
  if (whole >= 1 && whole < Infinity) return whole;
  return Math.min(Math.max(Math.round(Math.min(w, h) / DECIMATE_TARGET_PX), 1), MAX_DECIMATE);
}

function shrink(search: Search, template: Template, decimate: number): Template | null {
  const pixels = Math.floor(template.w / decimate) * Math.floor(template.h / decimate);
  return search.charge(pixels) ? resampleNearest(template, decimate, decimate) : null;
}

type Pair = readonly [scaleX: number, scaleY: number];

function coarsePairs(isPerAxis: boolean): Pair[] {
  if (!isPerAxis) return COARSE_RUNGS.map((scale) => [scale, scale]);
  return COARSE_RUNGS.flatMap((scaleX) => COARSE_RUNGS.map((scaleY): Pair => [scaleX, scaleY]));
}

/** Keeps the rough pass within its share of the budget. */
function strideFor(picture: Template, small: Template, decimate: number, pairs: number, budget: number): number {
  const across = Math.max(1, Math.floor(picture.w / decimate) - small.w + 1);
  const down = Math.max(1, Math.floor(picture.h / decimate) - small.h + 1);
  const cost = (stride: number) => pairs * Math.ceil(across / stride) * Math.ceil(down / stride) * small.w * small.h;
  let stride = 1;
  while (stride < MAX_STRIDE && cost(stride) > COARSE_SHARE * budget) stride += 1;
  return stride;
}

function findCoarsely(search: Search, small: Template, pairs: readonly Pair[], grain: Grain): Find | undefined {
  const { decimate, stride } = grain;
  const finds: Find[] = [];
  for (const [scaleX, scaleY] of pairs) {
    const view = search.spent.budgetExhausted ? undefined : search.view(scaleX * decimate, scaleY * decimate);
    if (!view) break;
    const radius = Math.ceil(Math.max(view.w, view.h) / 2 / stride) * stride;
    const found = search.best(view, small, { x: radius, y: radius, radius, step: stride });
    // The position was found in a picture that was `decimate` times smaller.
    if (found) finds.push({ scaleX, scaleY, r: found.r, x: found.x * decimate, y: found.y * decimate });
  }
  const best = highest(finds);
  return best && best.r > 0 ? best : undefined;
}

/** Returns the best position for each size. The most likely sizes come first, because the budget may run out. */
function findScale(search: Search, template: Template, coarse: Find, grain: Grain, isPerAxis: boolean): Find[] {
  const step = Math.max(1, Math.ceil((grain.decimate * grain.stride) / 2));
  const finds: Find[] = [];
  for (const [scaleX, scaleY] of finePairs(coarse, isPerAxis)) {
    const view = search.spent.budgetExhausted ? undefined : search.view(scaleX, scaleY);
    if (!view) break;
    const x = Math.round((coarse.x * coarse.scaleX) / scaleX);
    const y = Math.round((coarse.y * coarse.scaleY) / scaleY);
    const found = search.best(view, template, { x, y, radius: step, step }, true);
    if (found) finds.push({ ...found, scaleX, scaleY });
  }
  return finds;
}

function finePairs(coarse: Find, isPerAxis: boolean): Pair[] {
  const offsets = Array.from({ length: 2 * FINE_RUNG_SPAN + 1 }, (_, index) => index - FINE_RUNG_SPAN);
  return offsets
    .flatMap((across) => (isPerAxis ? offsets : [across]).map((down) => [across, down] as const))
    .toSorted(([ax, ay], [bx, by]) => Math.abs(ax) + Math.abs(ay) - Math.abs(bx) - Math.abs(by))
    .flatMap(([across, down]): Pair[] => {
      const [scaleX, scaleY] = [RUNGS[rungOf(coarse.scaleX) + across], RUNGS[rungOf(coarse.scaleY) + down]];
      return scaleX && scaleY ? [[scaleX, scaleY]] : [];
    });
}

function marginOf(winner: Find, finds: readonly Find[]): number {
  const rungsApart = ({ scaleX, scaleY }: Find) =>
    Math.max(Math.abs(rungOf(scaleX) - rungOf(winner.scaleX)), Math.abs(rungOf(scaleY) - rungOf(winner.scaleY)));
  const rival = highest(finds.filter((find) => rungsApart(find) > MARGIN_NEIGHBOURHOOD));
  return rival ? toThousandths(winner.r - rival.r) : 0;
}

function findPlace(search: Search, template: Template, winner: Find, { decimate, stride }: Grain): Find {
  const { scaleX, scaleY, x, y } = winner;
  const view = search.spent.budgetExhausted ? undefined : search.view(scaleX, scaleY);
  const found = view && search.best(view, template, { x, y, radius: Math.max(1, decimate * stride), step: 1 });
  return found && found.r > winner.r ? { ...winner, ...found } : winner;
}

/** Searches for a banner in a simple and slow way. Tests compare the results with the fast search. */
import type { Template } from '../picture.ts';
import { resampleNearest, type WideScanOptions, type WideScanResult } from '../vision-calib-search.ts';

type Pair = readonly [sx: number, sy: number];
interface Scored {
  pair: Pair;
  r: number;
  x: number;
  y: number;
}

const LADDER = [0.7, 0.75, 0.8, 0.85, 0.9, 0.95, 1, 1.05, 1.1, 1.15, 1.2, 1.25, 1.3];

function twoPassZncc(img: Template, tpl: Template, ox: number, oy: number): number {
  let [n, imageSum, templateSum] = [0, 0, 0];
  for (let y = 0; y < tpl.h; y++) {
    for (let x = 0; x < tpl.w; x++) {
      const at = y * tpl.w + x;
      if (tpl.mask && !tpl.mask[at]) continue;
      n += 1;
      imageSum += img.data[(oy + y) * img.w + ox + x] ?? NaN;
      templateSum += tpl.data[at] ?? NaN;
    }
  }
  if (n < 8) return 0;
  const [imageMean, templateMean] = [imageSum / n, templateSum / n];
  let [cross, imageEnergy, templateEnergy] = [0, 0, 0];
  for (let y = 0; y < tpl.h; y++) {
    for (let x = 0; x < tpl.w; x++) {
      const at = y * tpl.w + x;
      if (tpl.mask && !tpl.mask[at]) continue;
      const di = (img.data[(oy + y) * img.w + ox + x] ?? NaN) - imageMean;
      const dt = (tpl.data[at] ?? NaN) - templateMean;
      cross += di * dt;
      imageEnergy += di * di;
      templateEnergy += dt * dt;
    }
  }
  const energy = Math.sqrt(imageEnergy * templateEnergy);
  return imageEnergy >= 144 * n && energy > 0 ? cross / energy : 0;
}

export function plainWideScan(
  crop: Template,
  template: Template,
  opts: Partial<Record<keyof WideScanOptions, number | boolean | undefined>> = {},
  zncc = twoPassZncc,
): WideScanResult {
  const budget = typeof opts.budget === 'number' ? opts.budget : 40_000_000;
  const isShared = opts.perAxis === false;
  const short = Math.min(template.w, template.h);
  const decimate = Number(opts.decimate) || Math.min(Math.max(Math.round(short / 24), 1), 8);
  const result = { ok: false, scaleX: 1, scaleY: 1, dx: 0, dy: 0, r: 0, margin: 0, pixelOps: 0, budget };
  const answer = { ...result, budgetExhausted: false, decimate, stride: 1, placements: 0 };
  const charge = (cost: number) => {
    if (answer.pixelOps + cost > budget) answer.budgetExhausted = true;
    else answer.pixelOps += cost;
    return !answer.budgetExhausted;
  };
  const warp = ([sx, sy]: Pair) =>
    charge(Math.floor(crop.w / sx) * Math.floor(crop.h / sy)) ? resampleNearest(crop, sx, sy) : null;
  const scoreAll = (
    picture: Template,
    tpl: Template,
    xs: number[],
    ys: number[],
    take: (scored: Omit<Scored, 'pair'>) => void,
  ) => {
    for (const y of ys) {
      for (const x of xs) {
        if (x < 0 || y < 0 || x + tpl.w > picture.w || y + tpl.h > picture.h) continue;
        if (!charge(tpl.w * tpl.h)) return;
        answer.placements += 1;
        take({ r: zncc(picture, tpl, x, y), x, y });
      }
    }
  };
  const put = ({ pair: [scaleX, scaleY], r, x, y }: Scored) =>
    Object.assign(answer, { ok: true, scaleX, scaleY, r, dx: Math.round(x * scaleX), dy: Math.round(y * scaleY) });
  const upTo = (end: number, step: number) =>
    Array.from({ length: Math.max(0, Math.floor(end / step) + 1) }, (_, i) => i * step);
  const around = (middle: number, radius: number, step: number) =>
    upTo(2 * radius, step).map((at) => middle - radius + at);

  if (!charge(Math.floor(template.w / decimate) * Math.floor(template.h / decimate))) return answer;
  const small = resampleNearest(template, decimate, decimate);
  if (!small) return answer;
  const rungs = [1, 0.85, 1.15];
  const pairs = isShared ? rungs.map((s): Pair => [s, s]) : rungs.flatMap((sx) => rungs.map((sy): Pair => [sx, sy]));
  const across = Math.max(1, Math.floor(crop.w / decimate) - small.w + 1);
  const down = Math.max(1, Math.floor(crop.h / decimate) - small.h + 1);
  const estimate = (s: number) => pairs.length * Math.ceil(across / s) * Math.ceil(down / s) * small.w * small.h;
  while (answer.stride < 64 && estimate(answer.stride) > 0.45 * budget) answer.stride += 1;
  const { stride } = answer;

  let coarse: Scored | undefined;
  for (const pair of pairs) {
    const picture = answer.budgetExhausted ? null : warp([pair[0] * decimate, pair[1] * decimate]);
    if (!picture) break;
    const [xs, ys] = [upTo(picture.w - small.w, stride), upTo(picture.h - small.h, stride)];
    scoreAll(picture, small, xs, ys, (scored) => {
      if (!coarse || scored.r > coarse.r)
        coarse = { pair, r: scored.r, x: scored.x * decimate, y: scored.y * decimate };
    });
  }
  if (!coarse || coarse.r <= 0) return answer;
  put(coarse);

  const [ix, iy] = [LADDER.indexOf(coarse.pair[0]), LADDER.indexOf(coarse.pair[1])];
  const candidates: { pair: Pair; distance: number }[] = [];
  for (let a = -3; a <= 3; a++) {
    for (let b = -3; b <= 3; b++) {
      const [sx, sy] = [LADDER[ix + a], LADDER[iy + b]];
      if (sx && sy && (!isShared || a === b)) candidates.push({ pair: [sx, sy], distance: Math.abs(a) + Math.abs(b) });
    }
  }
  candidates.sort((a, b) => a.distance - b.distance);
  const spacing = Math.max(1, Math.ceil((decimate * stride) / 2));
  const scales: Scored[] = [];
  for (const { pair } of candidates) {
    const picture = answer.budgetExhausted ? null : warp(pair);
    if (!picture) break;
    const x = Math.round((coarse.x * coarse.pair[0]) / pair[0]);
    const y = Math.round((coarse.y * coarse.pair[1]) / pair[1]);
    let best: Scored | undefined;
    scoreAll(picture, template, around(x, spacing, spacing), around(y, spacing, spacing), (scored) => {
      if (!best || scored.r > best.r) best = { pair, ...scored };
    });
    if (best) scales.push(best);
  }
  const first = (all: Scored[]) => all.reduce<Scored | undefined>((a, b) => (a && a.r >= b.r ? a : b), undefined);
  let winner = first(scales);
  if (!winner || winner.r <= 0) return answer;
  const { pair } = winner;
  const apart = (a: number, b: number) => Math.abs(LADDER.indexOf(a) - LADDER.indexOf(b));
  const rival = first(scales.filter((s) => Math.max(apart(s.pair[0], pair[0]), apart(s.pair[1], pair[1])) > 1));
  answer.margin = rival ? Math.round((winner.r - rival.r) * 1000) / 1000 : 0;
  const picture = answer.budgetExhausted ? null : warp(pair);
  if (picture) {
    const radius = Math.max(1, decimate * stride);
    scoreAll(picture, template, around(winner.x, radius, 1), around(winner.y, radius, 1), (scored) => {
      if (winner && scored.r > winner.r) winner = { pair, ...scored };
    });
  }
  put(winner);
  return answer;
}

import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { seededRandom } from '../../testing/random.ts';
import type { GrayImage, Template } from './picture.ts';
import { rgbaToGray, znccAt, znccScan } from './vision-zncc.ts';

const random = seededRandom(1);

function picture(w: number, h: number): GrayImage {
  return { data: Uint8Array.from({ length: w * h }, () => random.int(0, 255)), w, h };
}

const cut = (img: GrayImage, left: number, top: number, w: number, h: number): GrayImage => ({
  data: Uint8Array.from({ length: w * h }, (_, i) => img.data[(top + Math.floor(i / w)) * img.w + left + (i % w)] ?? 0),
  w,
  h,
});

/** The textbook's formula for the expected result. */
function correlation(img: GrayImage, tpl: Template, ox: number, oy: number): number {
  const place = cut(img, ox, oy, tpl.w, tpl.h).data;
  const counted = Array.from({ length: tpl.w * tpl.h }, (_, index) => index).filter((i) => !tpl.mask || tpl.mask[i]);
  const deviations = (data: ArrayLike<number>) => {
    const mean = counted.reduce((sum, i) => sum + (data[i] ?? NaN), 0) / counted.length;
    return counted.map((i) => (data[i] ?? NaN) - mean);
  };
  const [a, b] = [deviations(place), deviations(tpl.data)];
  const dot = (x: number[], y: number[]) => x.reduce((sum, value, i) => sum + value * (y[i] ?? NaN), 0);
  return dot(a, b) / Math.sqrt(dot(a, a) * dot(b, b));
}

test('a scan finds the best place, with the score that the textbook’s formula gives', () => {
  for (const [w, h] of [
    [9, 7],
    [16, 5],
    [23, 21],
  ] as const) {
    const img = picture(60, 50);
    const mask = Uint8Array.from({ length: w * h }, () => random.int(0, 2));
    const tpl = { ...cut(img, 17, 12, w, h), mask };
    for (const [ox, oy] of [
      [0, 0],
      [30, 20],
      [60 - w, 50 - h],
    ] as const) {
      expect(znccAt(img, tpl, ox, oy)).toBeCloseTo(correlation(img, tpl, ox, oy), 12);
    }
    expect(znccScan(img, tpl, 20, 10, 6, 1)).toEqual({ r: 1, dx: -3, dy: 2 });
    // `tpl` matches no place in this part of the picture perfectly, so all places have to be compared.
    const far = znccScan(img, tpl, 45, 30, 9, 2);
    expect(far.r).toBe(znccAt(img, tpl, 45 + far.dx, 30 + far.dy));
    const all = [-9, -7, -5, -3, -1, 1, 3, 5, 7, 9];
    expect(far.r).toBe(Math.max(...all.flatMap((dy) => all.map((dx) => znccAt(img, tpl, 45 + dx, 30 + dy)))));
  }
});

test('the first of equally good places wins, and a place that can not be judged never does', () => {
  const tpl = picture(10, 10);
  const thrice = { data: new Uint8Array(40 * 30), w: 40, h: 30 };
  for (const [left, top] of [
    [25, 3],
    [4, 3],
    [2, 18],
  ] as const) {
    for (let y = 0; y < 10; y++) {
      thrice.data.set(Array.from(tpl.data).slice(10 * y, 10 * y + 10), (top + y) * 40 + left);
    }
  }
  expect(znccScan(thrice, tpl, 15, 10, 15)).toEqual({ r: 1, dx: -11, dy: -7 });
  expect(znccScan(thrice, tpl, 15, 10, Infinity, 'x' as never)).toMatchObject({ r: 1, dx: -11 });
  const nothing = { r: 0, dx: 0, dy: 0 };
  expect(znccScan({ ...thrice, data: new Uint8Array(1200) }, tpl, 15, 10, 15)).toEqual(nothing);
  expect(znccScan(thrice, { ...tpl, mask: new Uint8Array(100).fill(1, 0, 7) }, 15, 10, 15)).toEqual(nothing);
  expect(znccScan(thrice, { ...tpl, data: new Uint8Array(100).fill(9) }, 15, 10, 15)).toEqual(nothing);
  // The picture ends in the middle of the lowest of the three copies of `tpl`.
  const short = { ...thrice, data: thrice.data.slice(0, 27 * 40) };
  expect(znccScan(short, tpl, 2, 18)).toEqual(nothing);
  expect(znccAt(short, tpl, 2, 18)).toBe(0);
  expect(znccAt(short, { ...tpl, mask: new Uint8Array(100).fill(1, 0, 90) }, 2, 18)).toBe(1);
  expect(znccAt(thrice, tpl, 31, 3)).toBe(0);
});

test('a place needs a variance of 144', () => {
  const tpl = { data: [0, 1, 0, 1, 0, 1, 0, 1], w: 4, h: 2 };
  const place = (high: number) => ({ data: [100, high, 100, high, 100, high, 100, high], w: 4, h: 2 });
  expect(znccAt(place(124), tpl, 0, 0)).toBe(1);
  expect(znccAt(place(123), tpl, 0, 0)).toBe(0);
  expect(znccAt(place(76), tpl, 0, 0)).toBe(-1);
});

test('colours become gray by the same formula with which packs are made', () => {
  const colors = [255, 255, 255, 255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 250, 0, 12, 4];
  const rgba = Uint8Array.from({ length: 24 }, (_, i) => (i % 4 === 3 ? 0 : (colors[(i >> 2) * 3 + (i % 4)] ?? 0)));
  const rect = { x: 0, y: 0, w: 6, h: 1 };
  expect([...rgbaToGray(rgba, 6, rect).data]).toEqual([255, 76, 150, 29, 28, 8]);
  expect([...rgbaToGray(rgba, 3, { x: 1, y: 1, w: 2, h: 2 }).data]).toEqual([28, 8, 0, 0]);
});

test('sums-code.ts was compiled from the present sums.wat', () => {
  const read = (name: string) => fs.readFileSync(join(import.meta.dirname, 'zncc', name), 'utf8');
  expect(read('sums-code.ts')).toContain(createHash('sha256').update(read('sums.wat')).digest('hex'));
});

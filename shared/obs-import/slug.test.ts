/*
 * Calls `slug` repeatedly with one set, which it reads and extends, so each result depends on the
 * calls before.
 */
import { expect, test } from 'vitest';
import { slug } from './slug.ts';

test('an id is made from the name, and gets the first free number if it is taken', () => {
  const used = new Set(['cam-3']);
  const ids = ['Cam', 'cam!', ' CAM', '…', 'cam-3'].map((name) => slug(name, used));
  // " CAM" resumes at 2, finds "cam-2" and "cam-3" taken, and gets 4.
  expect(ids).toEqual(['cam', 'cam-2', 'cam-4', 'src', 'cam-3-2']);
});

test('thousands of items with the same name get their ids without a search from the start', () => {
  let looks = 0;
  class Watched extends Set<string> {
    override has(id: string): boolean {
      looks += 1;
      return super.has(id);
    }
  }
  const used = new Watched();
  for (let item = 0; item < 5000; item++) slug('a', used);
  // Resuming costs at most two looks per call, 9,999 in total.
  expect([used.size, looks < 15_000]).toEqual([5000, true]);
});

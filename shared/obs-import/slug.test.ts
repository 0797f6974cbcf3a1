import { expect, test } from 'vitest';
import { slug } from './slug.ts';

test('an id is the name, with the first free number behind it', () => {
  const used = new Set(['cam-3']);
  const ids = ['Cam', 'cam!', ' CAM', '…', 'cam-3'].map((name) => slug(name, used));
  expect(ids).toEqual(['cam', 'cam-2', 'cam-4', 'src', 'cam-3-2']);
});

test('thousands of items of one name cost no more than their number', () => {
  let looks = 0;
  class Watched extends Set<string> {
    override has(id: string): boolean {
      looks += 1;
      return super.has(id);
    }
  }
  const used = new Watched();
  for (let item = 0; item < 5000; item++) slug('a', used);
  expect([used.size, looks < 15_000]).toEqual([5000, true]);
});

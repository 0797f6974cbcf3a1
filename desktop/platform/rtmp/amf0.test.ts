import { expect, test } from 'vitest';
import { decodeAmf0, encodeAmf0 } from './amf0.ts';

test('a decoded command equals the command that was encoded', () => {
  const command = ['connect', 1, { app: 'live', secure: false, inner: { name: 'Grüße' } }, null];
  expect(decodeAmf0(encodeAmf0(...(command as Parameters<typeof encodeAmf0>)))).toEqual(command);
});

test('reads types that this program never sends', () => {
  const array = [10, 0, 0, 0, 2, 5, 1, 1]; // The value [null, true].
  // The value { a: undefined }, with a wrong count of 0 fields.
  const named = [8, 0, 0, 0, 9, 0, 1, 0x61, 6, 0, 0, 9];
  const date = [11, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0];
  const text = [12, 0, 0, 0, 2, 0x68, 0x69];
  const values = decodeAmf0(Buffer.from([...array, ...named, ...date, ...text]));
  expect(values).toEqual([[null, true], { a: undefined }, new Date(0), 'hi']);
});

test.each([
  ['a text that is cut short', Buffer.of(2, 0xff, 0xff, 65)],
  ['an object without an end', Buffer.of(3, 0, 1, 65, 5)],
  ['an unknown type', Buffer.of(99)],
  ['an array that is longer than the message', Buffer.of(10, 0xff, 0xff, 0xff, 0xff, 5)],
  ['5000 objects in each other', Buffer.alloc(20_000, Buffer.of(3, 0, 1, 97))],
])('refuses %s', (_, bytes) => {
  expect(() => decodeAmf0(bytes)).toThrow(RangeError);
});

/*
 * Builds page addresses and parses them again to check that texts, images and tokens survive the
 * trip. Exact addresses are compared where the encoding matters, and hand-written ones show how
 * the parsers treat repeated keys, broken escapes and pages they don't know. The parsers look only
 * for the page's path and its query, so the host varies freely between the cases.
 */
import { expect, test } from 'vitest';
import {
  imageOverlayUrl,
  musicPlayerUrl,
  parseImageOverlayUrl,
  parseRenderOverlayUrl,
  parseTextOverlayUrl,
  renderOverlayUrl,
  textOverlayUrl,
} from './overlay-urls.ts';

/**
 * The style that `parseTextOverlayUrl` fills in for an address without style keys. It has no
 * `stroke`, because the parser omits that key when there is no stroke colour.
 */
const DRAWN_BY_DEFAULT = {
  font: 'Chakra Petch',
  size: 48,
  color: '#f7f3ef',
  bold: false,
  align: 'center',
  bg: 'transparent',
};

test('a text page is addressed in form encoding, each key once and in order', () => {
  const style = {
    font: 'Chakra Petch',
    size: 0,
    color: '#fff',
    bold: true,
    align: 'left',
    bg: 'rgba(0,0,0,.5)',
    stroke: { color: 'red', width: 1.5 },
  };
  // A space becomes "+", so a real plus sign has to become "%2B". The size of 0 is written out,
  // because only null and undefined are dropped.
  expect(textOverlayUrl({ text: 'a+b é~*', style }, 800, 120, 'https://vesk.example/')).toBe(
    'https://vesk.example/o/text?content=a%2Bb+%C3%A9%7E*&font=Chakra+Petch&size=0&color=%23fff&bold=1&align=left' +
      '&bg=rgba%280%2C0%2C0%2C.5%29&stroke=red&strokeWidth=1.5&w=800&h=120',
  );
});

test.each([
  ['', '/o/player?t=t'],
  ['/', '/o/player?t=t'],
  ['https://vesk.example', 'https://vesk.example/o/player?t=t'],
  ['https://vesk.example//', 'https://vesk.example//o/player?t=t'],
])('the base "%s" loses one slash at its end', (base, url) => {
  expect(musicPlayerUrl('t', base)).toBe(url);
});

// A stroke without a colour still leaves `strokeWidth=3` in the address, but the parser ignores a
// width that has no colour.
test.each([
  ['nothing set', {}, DRAWN_BY_DEFAULT],
  ['values that count as unset', { font: '', size: null, bold: 0, color: '' }, DRAWN_BY_DEFAULT],
  ['a size of 0', { size: 0 }, { ...DRAWN_BY_DEFAULT, size: 0 }],
  ['a stroke without a colour', { stroke: { width: 3 } }, DRAWN_BY_DEFAULT],
  [
    'a stroke without a width',
    { stroke: { color: 'red' } },
    { ...DRAWN_BY_DEFAULT, stroke: { color: 'red', width: 0 } },
  ],
  ['no style at all', undefined, DRAWN_BY_DEFAULT],
])('a text with %s can be read back from its address', (_name, style, parsed) => {
  const text = '100% "live" & more\n+1 #2?';
  expect(parseTextOverlayUrl(textOverlayUrl({ text, style }, 1, 1, ''))).toEqual({ text, style: parsed });
});

// The first of two equal keys wins, and "bold" is true only for "1". An invalid escape such as
// "%zz" stays as it is, and "#" doesn't end the query. A second "?" belongs to the key, so
// "?content" isn't "content".
test.each([
  ['https://any.example/app/o/text?content=a&content=b&size=+12+&bold=true', { text: 'a', size: 12 }],
  ['/o/text?content=%zz%41#part&size=large', { text: '%zzA#part', size: 48 }],
  ['/o/text??content=a', { text: '', size: 48 }],
])('reads %s', (url, { text, size }) => {
  expect(parseTextOverlayUrl(url)).toEqual({ text, style: { ...DRAWN_BY_DEFAULT, size } });
});

test('an image and a token can be read back from their addresses unchanged', () => {
  const url = 'https://cdn.example/a b.png?v=1&w=2#x';
  expect(parseImageOverlayUrl(imageOverlayUrl({ url }, 10, 20, 'https://vesk.example'))).toEqual({ url });
  const token = "a+b c/d=(é)'!";
  const address = renderOverlayUrl(token, 'https://vesk.example');
  expect(address).toBe("https://vesk.example/o/render?t=a%2Bb%20c%2Fd%3D(%C3%A9)'!");
  expect(parseRenderOverlayUrl(address)).toEqual({ token });
});

test('an address of no overlay page gives undefined', () => {
  // The path is case-sensitive, and "/o/text" without a "?" doesn't count as a page.
  for (const url of [undefined, 5, 'https://x.example', 'https://x.example/O/text?content=a', '/o/text']) {
    expect(parseTextOverlayUrl(url)).toBeUndefined();
  }
  expect(parseImageOverlayUrl('/o/image?url=&w=1')).toBeUndefined();
  expect(parseRenderOverlayUrl('/o/render?token=a')).toBeUndefined();
});

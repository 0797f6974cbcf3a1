import { expect, test } from 'vitest';
import { patchIniKey, readIni, setManagedIniKey } from './obs-ini.ts';

test('reads INI files as OBS and people write them', () => {
  const ini = readIni('\uFEFFlost=1\r\n[A]\r\n; k=2\r\n k = a=b \r\nk2\r\n[B]\n[k]\n[A]\nk=last\n__proto__=x');
  expect([...(ini.get('A') ?? [])]).toEqual([
    ['k', 'last'],
    ['__proto__', 'x'],
  ]);
  expect([...ini.keys()]).toEqual(['A', 'B', 'k']);
});

test.each([
  ['an empty file', '', '[A]\nk=v\n'],
  ['a missing section', '[B]\nk=1', '[B]\nk=1\n[A]\nk=v\n'],
  ['a missing key', '[A]\nx=1\n\n[B]\nk=1\n', '[A]\nk=v\nx=1\n\n[B]\nk=1\n'],
  ['a section without lines', '[B]\n[A]', '[B]\n[A]\nk=v'],
  [
    'a file with similar keys and sections',
    '[A]\nkk=1\nK=2\nx=k=3\nk=4\n[a]\nk=5',
    '[A]\nkk=1\nK=2\nx=k=3\nk=v\n[a]\nk=5',
  ],
  ['a file with the line ends and the byte-order mark of Windows', '\uFEFF[A]\r\nk=1\r\n', '\uFEFF[A]\r\nk=v\r\n'],
  ['a section whose header and key stand after blanks', '[B]\n [A]\n\tk = 1\nx=1\n', '[B]\n [A]\nk=v\nx=1\n'],
  [
    'a file that has the key and the section twice',
    '[A]\nk=1\nk=2\n[B]\n[A]\nx=1\n',
    '[A]\nk=v\nk=v\n[B]\n[A]\nk=v\nx=1\n',
  ],
])('sets a key in %s', (_what, before, after) => {
  expect(patchIniKey(before, 'A', 'k', 'v')).toBe(after);
  expect(patchIniKey(after, 'A', 'k', 'v')).toBe(after);
});

test.each([
  ['', '[General]\nX=false\n'],
  ['\uFEFF', '\uFEFF[General]\nX=false\n'],
  [
    '\uFEFF[Window]\r\nTray=true\r\n\r\n[General]\r\nX=1\r\nXY=2\r\nX = 3\r\n[Window]\r\nDock=a\r\nTray=false\r\n',
    '\uFEFF[Window]\nTray=false\nDock=a\n[General]\nX=false\nXY=2\nX = 3\n',
  ],
  ['; mine\nA=1\n[general]\n; a\n; a\n', '; mine\nA=1\n[general]\n; a\n; a\n[General]\nX=false\n'],
])('the managed OBS reads one value for each key: %j', (text, expected) => {
  expect(setManagedIniKey(text, 'General', 'X', false)).toBe(expected);
});

import { expect, test } from 'vitest';
import { isOverlayUrlFor } from './now-playing-monitor.ts';
import { buildWindowValue, encodeWindowPart, parseWindowValue, pickWindowValue } from './window-value.ts';

test('the text that names a window is read and written as OBS does', () => {
  const parts = { title: 'a:b #3A #22', cls: 'Chrome_WidgetWin_1', exe: 'VeskStream.exe' };
  expect(encodeWindowPart('# :')).toBe('#22 #3A');
  expect(parseWindowValue(buildWindowValue(parts))).toEqual(parts);
  for (const wrong of ['a:b', 'a:b:c:d', '', 5]) expect(parseWindowValue(wrong).exe).toBe('');
  const windows = ['VeskStream.exe:x:other.exe', 'Now playing:x:veskstream.EXE', 'Second:x:VeskStream.exe'];
  const list = windows.map((id) => ({ id, label: id }));
  expect(pickWindowValue(list, 'VeskStream.exe')).toBe(windows[1]);
  expect(pickWindowValue(list, '')).toBeUndefined();
});

test.each([
  ['https://service.example/o/render?t=a%20b', true],
  ['https://service.example/o/render?theme=x&token=a%20b', true],
  ['https://service.example/o/render/?t=a%20b', false],
  ['https://service.example/x?u=/o/render&t=a%20b', false],
  ['https://service.example/o/render?t=a%20bc', false],
  ['/o/render?t=a b', true],
])('%s plays the songs: %s', (url, isPlayer) => expect(isOverlayUrlFor(url, 'a b')).toBe(isPlayer));

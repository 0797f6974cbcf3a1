import { expect, test } from 'vitest';
import type { ShellWindow } from '../shell.ts';
import { createMainEnd } from './main-end.ts';

const bridge = { script: '', origins: ['https://vesk.stream', 'file://'] };
const window = {} as ShellWindow;

test('only pages of the listed origins get answers', async () => {
  const { handle, answer } = createMainEnd();
  const asked: string[] = [];
  handle('app.version', (_argument, { url }) => {
    asked.push(url);
    return '1.2.3';
  });
  const ask = (url: string) => answer({ id: 7, channel: 'app.version' }, { window, url }, bridge);
  for (const url of ['https://vesk.stream/app?x#y', 'file:///C:/splash.html']) {
    expect(await ask(url)).toEqual({ id: 7, answer: '1.2.3' });
  }
  asked.length = 0;
  const foreign = [
    'http://vesk.stream/',
    'https://vesk.stream.evil.example/',
    'https://vesk.stream:444/',
    'data:,x',
    '',
  ];
  for (const url of foreign) expect(await ask(url)).toBeUndefined();
  expect(asked).toEqual([]);
});

test('a page is told why its request failed, and a channel takes only one handler', async () => {
  const { handle, answer } = createMainEnd();
  const url = 'https://vesk.stream/';
  handle('a', async () => Promise.reject(new Error('no luck')));
  expect(() => handle('a', () => 1)).toThrow();
  expect(await answer({ id: 1, channel: 'a' }, { window, url }, bridge)).toEqual({ id: 1, error: 'no luck' });
  expect(await answer({ id: 2, channel: 'b' }, { window, url }, bridge)).toMatchObject({ id: 2, error: /b/ });
  expect(await answer('nonsense', { window, url }, bridge)).toBeUndefined();
});

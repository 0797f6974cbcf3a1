import { expect, test } from 'vitest';
import { DEFAULT_PRESENTATION, DEFAULT_TOKENS, resolveTheme, resolveTokens } from './overlay-theme.ts';

test('without a readable stored theme, the default theme is used', () => {
  for (const theme of [undefined, null, 'dark', { tokens_json: '{broken', presentation_json: '"text"', id: null }]) {
    expect(resolveTheme(theme)).toEqual({ tokens: DEFAULT_TOKENS, kinds: DEFAULT_PRESENTATION, name: 'Default' });
  }
});

test('`tokens_json` wins over `tokens`, whether it is text or an object', () => {
  const row = {
    id: 4,
    name: 'Night',
    tokens: { accent: '#111', bg: '#222' },
    presentation: { tts: { layout: 'center' } },
  };
  for (const tokens_json of ['{"accent":"#ABCDEF12"}', { accent: '#ABCDEF12' }]) {
    const theme = resolveTheme({ ...row, tokens_json });
    expect(theme).toMatchObject({ id: 4, name: 'Night', tokens: { ...DEFAULT_TOKENS, accent: '#ABCDEF12' } });
    expect(theme.kinds).toEqual({ ...DEFAULT_PRESENTATION, tts: { ...DEFAULT_PRESENTATION.tts, layout: 'center' } });
  }
});

test.each([
  ['accent', '#fff', '#fff'],
  ['accent', '#ff', '#ff9d4d'],
  ['accent', '#ggg', '#ff9d4d'],
  ['accent', '#fff;}', '#ff9d4d'],
  ['accent', 'red', '#ff9d4d'],
  ['text', 'transparent', '#f7f3ef'],
  ['surface', 'transparent', 'transparent'],
  ['border', 'rgba(0,0,0,1)', 'rgba(255,255,255,.14)'],
  ['fontDisplay', '"Comic Sans", x-y.z', '"Comic Sans", x-y.z'],
  ['fontDisplay', 'a;b', DEFAULT_TOKENS.fontDisplay],
  ['fontDisplay', 'url(x)', DEFAULT_TOKENS.fontDisplay],
  ['fontDisplay', 'a\n', DEFAULT_TOKENS.fontDisplay],
  ['fontDisplay', 'f'.repeat(81), DEFAULT_TOKENS.fontDisplay],
  ['radius', 12.5, 13],
  ['radius', ' 20 ', 20],
  ['radius', 64.5, 12],
  ['radius', -1, 12],
  ['radius', -0.2, 0],
  ['radius', null, 0],
  ['radius', [5], 12],
  ['motionMs', 10_000, 10_000],
  ['motionMs', 10_001, 180],
] as const)('the token %s, stored as %j, becomes %j', (token, stored, resolved) => {
  expect(resolveTokens({ [token]: stored })).toStrictEqual({ ...DEFAULT_TOKENS, [token]: resolved });
});

test('only the invalid values of a presentation fall back to the defaults', () => {
  const stored = { animationIn: 'explode', animationOut: 'wipe', soundUrl: '', durationMs: 120_000, layout: 'left' };
  const { kinds } = resolveTheme({ presentation: { alert: stored, widget: { durationMs: 120_001 } } });
  expect(kinds.alert).toEqual({
    animationIn: 'pop',
    animationOut: 'wipe',
    soundUrl: null,
    durationMs: 120_000,
    layout: 'top',
  });
  expect(kinds.widget).toEqual(DEFAULT_PRESENTATION.widget);
});

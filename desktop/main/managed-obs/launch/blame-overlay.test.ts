import { expect, test, vi } from 'vitest';
import { HangRecovery } from '../scene-build/hang-recovery.ts';
import { blameAnOverlay } from './blame-overlay.ts';

const page = (id: string, visible = true, change: { x?: number; url?: string } = {}) => {
  const place = { x: 0, y: 0, w: 9, h: 9, z: 1 };
  return { id, type: 'browser', url: `https://${id}.example`, ...place, visible, ...change } as const;
};
const OTHER = { url: 'https://other.example' };
const game = { ...page('game'), type: 'obs-native', obsKind: 'game_capture', nativeSettings: {} } as const;
const row = (id: number, ...sources: readonly (ReturnType<typeof page> | typeof game)[]) => {
  return { id, scene: { version: 1, sources, audio: { micLevel: 1, overlayLevel: 1 } } as const };
};

test.each([
  ['a hidden source is left out last', undefined, [row(1, page('hidden', false), page('shown'))], ['shown', 'hidden']],
  [
    'a source that is new since the last good start is left out first, in any scene',
    [row(1, game), row(2, page('old'))],
    [row(1, game), row(2, page('old'), page('new'))],
    ['new', 'game'],
  ],
  [
    'a source that was changed or shown since the last good start is left out after a new one',
    [row(1, game), row(2, page('moved'), page('off'), page('changed'), page('shown', false))],
    [
      row(1, game),
      row(
        2,
        page('moved', true, { x: 5 }),
        page('off', false, OTHER),
        page('changed', true, OTHER),
        page('shown'),
        page('new'),
      ),
    ],
    ['new', 'changed', 'shown', 'game'],
  ],
])('when OBS hangs while it loads its scenes, %s', (_which, before, serviceScenes, expected) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const hangs = new HangRecovery();
  if (before) hangs.startWentWell(before);
  const nextRun = new HangRecovery();
  nextRun.seedQuarantine([], JSON.parse(JSON.stringify(hangs.known ?? null)));
  for (const _hang of expected)
    blameAnOverlay({ serviceScenes, activeId: 1, baseUrl: '', hangs: nextRun, isLoading: true });
  expect(nextRun.getQuarantinedSources().map(({ sourceId }) => sourceId)).toEqual(expected);
});

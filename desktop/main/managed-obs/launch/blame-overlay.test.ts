import { expect, test, vi } from 'vitest';
import { HangRecovery } from '../scene-build/hang-recovery.ts';
import { blameAnOverlay } from './blame-overlay.ts';

const page = (id: string, visible = true) => {
  return { id, type: 'browser', url: `https://${id}.example`, x: 0, y: 0, w: 9, h: 9, z: 1, visible } as const;
};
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
])('when OBS hangs while it loads its scenes, %s', (_which, before, list, expected) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const hangs = new HangRecovery();
  if (before) hangs.startWentWell(before);
  const nextRun = new HangRecovery();
  nextRun.seedQuarantine([], JSON.parse(JSON.stringify(hangs.known ?? null)));
  for (const _hang of expected) blameAnOverlay({ list, activeId: 1, baseUrl: '', hangs: nextRun, isLoading: true });
  expect(nextRun.getQuarantinedSources().map(({ sourceId }) => sourceId)).toEqual(expected);
});

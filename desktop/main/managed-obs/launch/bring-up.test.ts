import { expect, test, vi } from 'vitest';
import { HangRecovery } from '../scene-build/hang-recovery.ts';
import { blameAnOverlay } from './bring-up.ts';

test('a hidden source is left out once nothing else is left to blame for an OBS that hangs', () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const page = (id: string, visible: boolean) => {
    return { id, type: 'browser', url: `https://${id}.example`, x: 0, y: 0, w: 9, h: 9, z: 1, visible } as const;
  };
  const sources = [page('hidden', false), page('shown', true)];
  const list = [{ id: 1, scene: { version: 1, sources, audio: { micLevel: 1, overlayLevel: 1 } } as const }];
  const hangs = new HangRecovery();
  for (const _hang of [1, 2]) blameAnOverlay({ list, activeId: 1, baseUrl: '', hangs });
  expect(hangs.entries.map(({ sourceId }) => sourceId)).toEqual(['shown', 'hidden']);
});

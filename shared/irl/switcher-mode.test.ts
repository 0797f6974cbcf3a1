import { expect, test } from 'vitest';
import { delaySeam, desktopMerges, desktopSwitcherMode, runsLocalSwitcher, type MergeState } from './switcher-mode.ts';

test.each<[MergeState | undefined, ...unknown[]]>([
  [undefined, '2b', true, true, 'irl-session'],
  [{}, '2b', true, true, 'irl-session'],
  [{ cloudEnabled: true }, null, false, false, 'forward'],
  [{ studioActive: true }, 'studio', false, true, 'irl-session'],
  [{ studioActive: true, cloudEnabled: true }, 'studio', false, true, 'irl-session'],
])('the state %j gives the mode %s', (state, mode, isLocal, isMerged, seam) => {
  const answers = [desktopSwitcherMode(state), runsLocalSwitcher(state), desktopMerges(state), delaySeam(state)];
  expect(answers).toEqual([mode, isLocal, isMerged, seam]);
});

import { expect, test } from 'vitest';
import type { Preferences } from '../app/preferences.ts';
import { createHiddenInCopies, type HiddenInCopies } from './hidden-in-copies.ts';

const place = { sceneId: 1, sourceId: 'cam' };

test.each<[string, (hidden: HiddenInCopies) => void, boolean]>([
  ['nothing else has happened', () => undefined, true],
  ['the source was shown, and then hidden again', (hidden) => hidden.forget(place), false],
  ['another source was shown', (hidden) => hidden.forget({ ...place, sourceId: 'ca' }), true],
])('in the next run of the app, a hide counts in a collection as done if %s', (_what, happens, expected) => {
  const stored = new Map<string, unknown>();
  const preferences: Preferences = {
    readPrefs: () => Object.fromEntries(stored),
    writePref: (key, value) => void stored.set(key, value),
  };
  const hidden = createHiddenInCopies(preferences);
  hidden.add(place, 'Talk');
  happens(hidden);
  const next = createHiddenInCopies(preferences);
  expect([next.isHidden(place, 'Talk'), next.isHidden(place, 'Other')]).toEqual([expected, false]);
});

import { expect, test } from 'vitest';
import type { Preferences } from '../app/preferences.ts';
import { isWebsocketSecret, obsWebsocketSecret } from './controller-password.ts';

function preferencesWith(stored?: unknown): Preferences {
  let obsWebsocketSecret = stored;
  return {
    readPrefs: () => ({ obsWebsocketSecret }),
    writePref: (_key, value) => void (obsWebsocketSecret = value),
  };
}

test.each(['x'.repeat(31), `${'x'.repeat(32)}=`, `${'x'.repeat(32)}\n`, 7, undefined])(
  'the stored password %j is replaced',
  (stored) => {
    const preferences = preferencesWith(stored);
    const secret = obsWebsocketSecret(preferences);
    expect(secret).not.toBe(stored);
    expect(isWebsocketSecret(secret)).toBe(true);
    expect(obsWebsocketSecret(preferences)).toBe(secret);
  },
);

test('a stored password that is long enough stays', () => {
  const stored = 'Ab-_9'.repeat(8);
  expect(obsWebsocketSecret(preferencesWith(stored))).toBe(stored);
});

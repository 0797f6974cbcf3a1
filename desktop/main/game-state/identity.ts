/** The port and the secret for the reports of CS2 and Dota 2. If they changed, the games would have to restart. */
import { GSI_TOKEN_RE } from '#shared/game-state/cs2-cfg.ts';
import { isBindablePort, recordOf } from '#shared/outside-data.ts';
import type { Preferences, Prefs } from '../app/preferences.ts';
import { DEFAULT_PORT, newToken } from './steam/listener.ts';

const PREFS_KEY = 'adsGameState';

export type GsiIdentity = Prefs[typeof PREFS_KEY];

export function gsiIdentity({ readPrefs, writePref }: Preferences): GsiIdentity {
  const stored = recordOf(readPrefs()[PREFS_KEY]);
  const keptToken = typeof stored.token === 'string' && GSI_TOKEN_RE.test(stored.token) ? stored.token : undefined;
  const keptPort = isBindablePort(stored.port) ? stored.port : undefined;
  const identity = { token: keptToken ?? newToken(), port: keptPort ?? DEFAULT_PORT };
  if (keptToken && keptPort) return identity;
  if (!keptToken) {
    console.log(
      '[gamestate] minting a new GSI token (none stored, or the stored one could not survive the cfg writer)',
    );
  }
  if (!keptPort) console.log(`[gamestate] falling back to the default GSI port ${DEFAULT_PORT}`);
  writePref(PREFS_KEY, identity);
  return identity;
}

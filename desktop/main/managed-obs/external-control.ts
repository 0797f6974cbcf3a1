/** How stream controllers on this PC reach the managed OBS: the address and the password to store in them. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { Preferences } from '../app/preferences.ts';
import { generateWebsocketSecret, obsWebsocketSecret } from './controller-password.ts';

export function externalControlHandlers(
  preferences: Preferences,
): Pick<BridgeHandlers, 'obs.externalControl.get' | 'obs.externalControl.regenerate'> {
  return {
    'obs.externalControl.get': () => ({
      ok: true,
      host: '127.0.0.1',
      port: 4455,
      password: obsWebsocketSecret(preferences),
      studioRunning: false,
      pendingRestart: false,
    }),
    'obs.externalControl.regenerate': () => {
      const password = generateWebsocketSecret();
      preferences.writePref('obsWebsocketSecret', password);
      return { ok: true, password, takesEffectNextStart: false };
    },
  };
}

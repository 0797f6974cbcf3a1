/** How stream controllers on this PC reach the managed OBS: the address and the password to store in them. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { Preferences } from '../app/preferences.ts';
import { generateWebsocketSecret, obsWebsocketSecret } from './controller-password.ts';

export interface ExternalControlWorld {
  readonly preferences: Preferences;
  /** Of the latest studio, or the usual one before the first. */
  readonly port: () => number;
  /** The studio that runs or is being started, with its password once that is known. */
  readonly studio: () => { readonly password: string | undefined } | undefined;
}

export function externalControlHandlers({
  preferences,
  port,
  studio,
}: ExternalControlWorld): Pick<BridgeHandlers, 'obs.externalControl.get' | 'obs.externalControl.regenerate'> {
  return {
    'obs.externalControl.get': () => {
      const password = obsWebsocketSecret(preferences);
      const startedWith = studio()?.password ?? password;
      return {
        ok: true,
        host: '127.0.0.1',
        port: port(),
        password,
        studioRunning: studio() !== undefined,
        pendingRestart: startedWith !== password,
      };
    },
    'obs.externalControl.regenerate': () => {
      const password = generateWebsocketSecret();
      preferences.writePref('obsWebsocketSecret', password);
      return { ok: true, password, takesEffectNextStart: studio() !== undefined };
    },
  };
}

/**
 * Tells the switcher whether viewers would see nothing of the studio without the phone. Otherwise, the studio stays on
 * air when the phone leaves.
 */
import { isPhoneAlone, subscribeObsEvents } from '../managed-obs/index.ts';
import type { StreamingProxy } from '../media-link/index.ts';
import type { StudioListener } from './studio-listener.ts';

export function createPhoneWatch(streaming: Pick<StreamingProxy, 'setPhoneAlone'>): StudioListener {
  let look = () => {};
  let unsubscribe = () => {};
  return {
    began({ handle: { ws } }) {
      look = () =>
        void isPhoneAlone(ws).then(
          (isAlone) => ws.gone.aborted || streaming.setPhoneAlone(isAlone),
          () => {}, // OBS has ended, or is just opening other scenes. The next status brings another look.
        );
      unsubscribe = subscribeObsEvents(
        ws,
        ({ kind }) => /^program-scene|^scene-item-(created|removed|enabled)/.test(kind) && look(),
      );
      look();
    },
    follow: () => look(),
    ending() {},
    ended() {
      unsubscribe();
      look = () => {};
    },
  };
}

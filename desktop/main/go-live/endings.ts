/** The three ways in which a broadcast ends from here. After each of them the studio stays warm. */
import type { StreamingProxy } from '../media-link/index.ts';
import type { Studio } from '../studio/index.ts';

export interface EndingsWorld {
  readonly streaming: Pick<StreamingProxy, 'setBroadcastIntent' | 'stopFanOutOnly' | 'forceEndDesktopIrl'>;
  readonly studio: Pick<Studio, 'endBroadcast' | 'stopReasons'>;
  readonly postDesktopState: () => void;
}

export interface Endings {
  /** For a Stop, wherever it was pressed. What is delayed plays out first, and the streamer's OBS stays off air as well. */
  readonly endBroadcast: () => void;
  /** For a Go Live of which nothing is on air yet. The streamer's OBS may still begin a broadcast by itself. */
  readonly takeBack: () => void;
  /** For "End for everyone": at once, without a card. What the relay merges is left to the relay. */
  readonly endForEveryone: () => void;
}

export function createEndings({ streaming, studio, postDesktopState }: EndingsWorld): Endings {
  const takeBack = () => {
    streaming.setBroadcastIntent(false);
    // It may record already.
    studio.endBroadcast();
  };
  return {
    endBroadcast() {
      streaming.stopFanOutOnly({ rehold: true });
      studio.endBroadcast();
      postDesktopState();
    },
    takeBack,
    endForEveryone() {
      studio.stopReasons.note('force-end');
      streaming.forceEndDesktopIrl();
      takeBack();
    },
  };
}

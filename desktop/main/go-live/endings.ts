/** The three ways in which this PC ends a broadcast. The studio keeps running after each of them. */
import type { StreamingProxy } from '../media-link/index.ts';
import type { Studio } from '../studio/index.ts';

export interface EndingsWorld {
  readonly streaming: Pick<StreamingProxy, 'setBroadcastIntent' | 'stopFanOutOnly' | 'forceEndDesktopIrl'>;
  readonly studio: Pick<Studio, 'endBroadcast' | 'stopReasons'>;
  readonly postDesktopState: () => void;
}

export interface Endings {
  /** For a Stop on any device. The delayed rest plays out first, and the streamer's own OBS is kept off air too. */
  readonly endBroadcast: () => void;
  /** For a Go Live that isn't on air yet. The streamer's own OBS may still begin a broadcast by itself. */
  readonly takeBack: () => void;
  /** For "End for everyone": ends at once, without a card. A broadcast that the relay merges is ended by the relay. */
  readonly endForEveryone: () => void;
}

export function createEndings({ streaming, studio, postDesktopState }: EndingsWorld): Endings {
  const takeBack = () => {
    streaming.setBroadcastIntent(false);
    // The studio may already be recording the broadcast that was to begin.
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

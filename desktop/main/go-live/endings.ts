/** Three ways to end a broadcast of this PC. The studio keeps running in all of them. */
import type { StreamingProxy } from '../media-link/index.ts';
import type { Studio } from '../studio/index.ts';

export interface EndingsWorld {
  readonly streaming: Pick<StreamingProxy, 'setBroadcastIntent' | 'stopFanOutOnly' | 'forceEndDesktopIrl'>;
  readonly studio: Pick<Studio, 'endBroadcast' | 'stopReasons'>;
  readonly postDesktopState: () => void;
}

export interface Endings {
  /**
   * For a Stop on any device. Viewers may still get the delayed rest of the broadcast. The streamer's own OBS stays off
   * air, even if it keeps streaming.
   */
  readonly endBroadcast: () => void;
  /** Cancels a Go Live that isn't on air yet. Unlike a Stop, this doesn't keep the streamer's own OBS off air. */
  readonly takeBack: () => void;
  /** For "End for everyone". Viewers see no card. A relay that merges the sources ends the broadcast itself. */
  readonly endForEveryone: () => void;
}

export function createEndings({ streaming, studio, postDesktopState }: EndingsWorld): Endings {
  const takeBack = () => {
    streaming.setBroadcastIntent(false);
    // Ends the recording that the studio may have begun for the cancelled Go Live.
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

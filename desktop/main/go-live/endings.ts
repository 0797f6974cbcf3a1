/** Ends a broadcast of this PC in one of three ways. The studio keeps running in all of them. */
import type { StreamingProxy } from '../media-link/index.ts';
import type { Studio } from '../studio/index.ts';

export interface EndingsWorld {
  readonly streaming: Pick<StreamingProxy, 'setBroadcastIntent' | 'stopFanOutOnly' | 'forceEndDesktopIrl'>;
  readonly studio: Pick<Studio, 'endBroadcast' | 'stopReasons'>;
  readonly postDesktopState: () => void;
}

export interface Endings {
  /**
   * Ends the broadcast after a Stop on any device. Viewers still get its delayed rest, and the streamer's own OBS stays
   * off air too.
   */
  readonly endBroadcast: () => void;
  /** Cancels a Go Live that isn't on air yet. The streamer's own OBS may still begin a broadcast by itself. */
  readonly takeBack: () => void;
  /**
   * Ends the broadcast at once after "End for everyone", without showing a card. If the relay merges the sources, the
   * relay ends the broadcast itself.
   */
  readonly endForEveryone: () => void;
}

export function createEndings({ streaming, studio, postDesktopState }: EndingsWorld): Endings {
  const takeBack = () => {
    streaming.setBroadcastIntent(false);
    // The studio may already be recording the broadcast that was about to begin.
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

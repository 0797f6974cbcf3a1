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
   * Ends the broadcast after a Stop on any device. Viewers may still get the delayed rest of the broadcast. If the
   * streamer's own OBS keeps streaming, viewers no longer see the picture of that OBS.
   */
  readonly endBroadcast: () => void;
  /** Cancels a Go Live that isn't on air yet. A Stop also keeps the streamer's own OBS off air; `takeBack` doesn't. */
  readonly takeBack: () => void;
  /**
   * Ends the broadcast when the streamer has pressed "End for everyone". Viewers see no card. If the relay merges the
   * sources, the relay itself ends the broadcast.
   */
  readonly endForEveryone: () => void;
}

export function createEndings({ streaming, studio, postDesktopState }: EndingsWorld): Endings {
  const takeBack = () => {
    streaming.setBroadcastIntent(false);
    // Ends the recording that the studio may already have begun for the cancelled Go Live.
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

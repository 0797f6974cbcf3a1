/** A broadcast whose ffmpegs exist on paper only. */
import { createPaperFfmpegs, type PaperFfmpegOptions } from '../../testing/paper-ffmpeg.ts';
import { Broadcast, type BroadcastWorld } from '../broadcast.ts';

export type PaperWorld = PaperFfmpegOptions &
  Pick<BroadcastWorld, 'parts' | 'mode' | 'fetchKeys' | 'emitStatus' | 'setLastError'>;

export function createBroadcastOnPaper({ onStart, endsAfterMs, ...world }: PaperWorld) {
  const { startFfmpeg, running } = createPaperFfmpegs({ onStart, endsAfterMs });
  const broadcast: Broadcast = new Broadcast({
    ...world,
    ownObs: { app: 'live', key: 'rerududi' },
    source: () =>
      broadcast.programPath === null
        ? null
        : {
            sourceUrl: `rtmp://127.0.0.1:1935${broadcast.programPath}`,
            delayedSourceUrl: null,
            canvasSources: new Map(),
            multitrack: false,
            multitrackActive: false,
            audioTrackCount: 1,
            cloudRelay: world.parts.relay.config,
            cloudHost: world.parts.relay.target?.hostname ?? null,
          },
    audioMatrix: () => null,
    reject: () => undefined,
    startFfmpeg,
  });
  return { broadcast, running };
}

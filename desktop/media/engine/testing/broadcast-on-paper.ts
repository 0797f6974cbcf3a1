/** A broadcast whose ffmpegs exist on paper only. */
import { createPaperFfmpegs, type PaperFfmpegOptions } from '../../testing/paper-ffmpeg.ts';
import { plainProgram } from '../../testing/plain-program.ts';
import { Broadcast, type BroadcastWorld } from '../broadcast.ts';

export type PaperWorld = PaperFfmpegOptions &
  Pick<BroadcastWorld, 'parts' | 'mode' | 'fetchKeys' | 'emitStatus' | 'setLastError'>;

export function createBroadcastOnPaper({ onStart, canLaunch, endsAfterMs, ...world }: PaperWorld) {
  const { startFfmpeg, running } = createPaperFfmpegs({ onStart, canLaunch, endsAfterMs });
  const broadcast: Broadcast = new Broadcast({
    ...world,
    streamerObs: { app: 'live', key: 'rerududi' },
    source() {
      const { config, target } = world.parts.relay;
      if (broadcast.programPath === null) return null;
      const program = plainProgram(`rtmp://127.0.0.1:1935${broadcast.programPath}`);
      return { ...program, cloudRelay: config, cloudHost: target?.hostname ?? null };
    },
    publishAt: () => ({ isSilent: false, sequenceHeader: () => Buffer.alloc(0) }),
    audioMatrix: () => null,
    reject: () => undefined,
    startFfmpeg,
  });
  return { broadcast, running };
}

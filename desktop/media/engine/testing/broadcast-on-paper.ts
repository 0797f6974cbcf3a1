/** A broadcast whose ffmpegs exist on paper only: the test sees what each sends where, and decides how it ends. */
import type { Ffmpeg, FfmpegExit, FfmpegOptions } from '#platform/os/ffmpeg.ts';
import { Broadcast, type BroadcastWorld } from '../broadcast.ts';

export interface PaperFfmpeg {
  /** Where it sends to. */
  readonly address: string;
  /** The local stream that it sends. */
  readonly source: string;
  /** It has been told to end. */
  isTold: boolean;
  /** In order, unless `how` says otherwise. */
  end(how?: Partial<FfmpegExit>): void;
}

export type PaperWorld = Pick<BroadcastWorld, 'parts' | 'mode' | 'fetchKeys' | 'emitStatus' | 'setLastError'> & {
  readonly onStart?: (ffmpeg: PaperFfmpeg) => void;
  /** How long one that is told to end takes; no longer than it is given. */
  readonly endsAfterMs: () => number;
};

export function createBroadcastOnPaper({ onStart, endsAfterMs, ...world }: PaperWorld) {
  const running = new Set<PaperFfmpeg>();

  function startFfmpeg({ args, onExit }: FfmpegOptions): Ffmpeg {
    const ffmpeg: PaperFfmpeg = {
      address: args.at(-1) ?? '',
      source: args[args.indexOf('-i') + 1] ?? '',
      isTold: false,
      end(how = {}) {
        if (running.delete(ffmpeg)) onExit({ code: 0, signal: null, launchError: null, ...how });
      },
    };
    onStart?.(ffmpeg);
    running.add(ffmpeg);
    const quit = ({ killAfterMs }: { killAfterMs: number }) => {
      ffmpeg.isTold = true;
      setTimeout(() => ffmpeg.end(), Math.min(endsAfterMs(), killAfterMs));
    };
    return { pid: 1, output: null, quit, interrupt: quit, kill: () => ffmpeg.end({ code: null, signal: 'SIGKILL' }) };
  }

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

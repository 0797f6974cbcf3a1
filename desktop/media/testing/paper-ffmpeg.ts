/** A simulated ffmpeg. The test sees what it reads and writes, and decides what it prints and how it ends. */
import type { Ffmpeg, FfmpegExit, FfmpegOptions, StartFfmpeg } from '#platform/os/ffmpeg.ts';

export interface PaperFfmpeg {
  readonly input: string;
  readonly output: string;
  /** Whether the app has told this ffmpeg to end. */
  isTold: boolean;
  readonly say: (line: string) => void;
  /** With exit code 0 unless `how` says otherwise. */
  readonly end: (how?: Partial<FfmpegExit>) => void;
}

export interface PaperFfmpegOptions {
  readonly onStart?: ((ffmpeg: PaperFfmpeg) => void) | undefined;
  /** False on a PC without a usable ffmpeg. */
  readonly canLaunch?: (() => boolean) | undefined;
  /** Counts from the app's order to end. The app kills an ffmpeg that takes too long. */
  readonly endsAfterMs?: (() => number) | undefined;
}

export interface PaperFfmpegs {
  readonly startFfmpeg: StartFfmpeg;
  readonly started: readonly PaperFfmpeg[];
  readonly running: ReadonlySet<PaperFfmpeg>;
}

export function createPaperFfmpegs({
  onStart,
  canLaunch = () => true,
  endsAfterMs = () => 0,
}: PaperFfmpegOptions = {}): PaperFfmpegs {
  const started: PaperFfmpeg[] = [];
  const running = new Set<PaperFfmpeg>();

  const startFfmpeg = ({ args, onLine, onExit }: FfmpegOptions): Ffmpeg => {
    const ffmpeg: PaperFfmpeg = {
      input: args[args.indexOf('-i') + 1] ?? '',
      output: args.at(-1) ?? '',
      isTold: false,
      say: (line) => onLine?.(line),
      end(how) {
        if (running.delete(ffmpeg)) onExit({ code: 0, signal: null, launchError: null, ...how });
      },
    };
    onStart?.(ffmpeg);
    started.push(ffmpeg);
    const isLaunched = canLaunch();
    if (isLaunched) running.add(ffmpeg);
    else setImmediate(onExit, { code: null, signal: null, launchError: 'spawn ffmpeg ENOENT' });
    const quit = ({ killAfterMs }: { killAfterMs: number }) => {
      ffmpeg.isTold = true;
      setTimeout(() => ffmpeg.end(), Math.min(endsAfterMs(), killAfterMs));
    };
    const kill = () => ffmpeg.end({ code: null, signal: 'SIGKILL' });
    return { pid: isLaunched ? 1 : undefined, output: null, quit, interrupt: quit, kill };
  };
  return { startFfmpeg, started, running };
}

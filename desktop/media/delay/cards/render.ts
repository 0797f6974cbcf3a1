/** Runs ffmpeg once to make a clip, and ends ffmpeg if it takes too long. */
import { startFfmpeg, type Ffmpeg, type FfmpegOptions } from '#platform/os/ffmpeg.ts';

export interface RenderResult {
  readonly ok: boolean;
  readonly error: string;
}

export interface RenderOptions extends Pick<FfmpegOptions, 'args' | 'cwd' | 'isBackground'> {
  readonly timeoutMs: number;
  readonly onStart?: (ffmpeg: Ffmpeg) => void;
  readonly start?: typeof startFfmpeg;
}

export function render({ timeoutMs, onStart, start = startFfmpeg, ...options }: RenderOptions): Promise<RenderResult> {
  return new Promise((resolve) => {
    const lines: string[] = [];
    const ffmpeg = start({
      ...options,
      onLine(line) {
        lines.push(line);
        if (lines.length > 2) lines.shift();
      },
      onExit({ code, launchError }) {
        clearTimeout(timer);
        if (code === 0) resolve({ ok: true, error: '' });
        else if (launchError !== null) resolve({ ok: false, error: `spawn: ${launchError}` });
        else resolve({ ok: false, error: [`ffmpeg exit ${code}`, lines.join(' ')].filter(Boolean).join(': ') });
      },
    });
    const timer = setTimeout(() => {
      ffmpeg.kill();
      resolve({ ok: false, error: 'render timeout' });
    }, timeoutMs).unref();
    onStart?.(ffmpeg);
  });
}

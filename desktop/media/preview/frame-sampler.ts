/** Keeps the program's latest picture in a file, for pages that can't play the program as a video. */
import { rmSync } from 'node:fs';
import type { StartFfmpeg } from '#platform/os/ffmpeg.ts';
import { errorText } from '#shared/error-text.ts';
import { KeptFfmpeg } from '../kept-ffmpeg.ts';

export interface FrameSamplerWorld {
  readonly framePath: string;
  readonly startFfmpeg?: StartFfmpeg | undefined;
}

export class FrameSampler {
  #sourceUrl: string | undefined;
  #ffmpeg: KeptFfmpeg | undefined;

  constructor(private readonly world: FrameSamplerWorld) {}

  start(sourceUrl: string): void {
    if (sourceUrl === this.#sourceUrl) return;
    this.#ffmpeg?.stop();
    this.#sourceUrl = sourceUrl;
    const { framePath, startFfmpeg } = this.world;
    console.log(`[preview] sampler armed → ${sourceUrl} (rolling JPEG → ${framePath})`);
    this.#ffmpeg = new KeptFfmpeg({
      name: 'preview',
      args: frameArgs(sourceUrl, framePath),
      isBackground: true,
      // ffmpeg may have written another picture after the order to stop.
      onGone: () => this.#sourceUrl ?? this.#removeFrame(),
      startFfmpeg,
    });
  }

  stop(): void {
    if (!this.#ffmpeg) return;
    this.#sourceUrl = undefined;
    this.#ffmpeg.stop();
    this.#ffmpeg = undefined;
    this.#removeFrame();
  }

  #removeFrame(): void {
    try {
      rmSync(this.world.framePath, { force: true });
    } catch (error) {
      // The file can't be removed while a page is reading the picture.
      console.warn(`[preview] the last preview picture could not be removed: ${errorText(error)}`);
    }
  }
}

/** Two pictures a second, each in place of the last. */
function frameArgs(sourceUrl: string, framePath: string): string[] {
  const read = ['-hide_banner', '-loglevel', 'error', '-i', sourceUrl];
  return [...read, '-vf', 'fps=2,scale=480:-2', '-update', '1', '-y', framePath];
}

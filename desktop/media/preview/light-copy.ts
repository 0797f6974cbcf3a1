/** A smaller copy of the program for the previews, made only while a page shows a preview. */
import type { StartFfmpeg } from '#platform/os/ffmpeg.ts';
import { forOwnPublisher } from '#platform/rtmp/index.ts';
import { looksLikeFfmpegError } from '../fan-out/ffmpeg-progress.ts';
import { KeptFfmpeg } from '../kept-ffmpeg.ts';
import { buildPreviewTranscodeArgs, previewPublishUrl } from './preview-flv.ts';

/** Pages that show a preview ask for the copy every few seconds. */
const GRACE_MS = 8000;
/** An ffmpeg that can't make the copy ends earlier. */
const SETTLE_MS = 1500;

export interface LightCopyWorld {
  readonly rtmpHost: string;
  readonly rtmpPort: number;
  readonly startFfmpeg?: StartFfmpeg | undefined;
}

export class LightCopy {
  #sourceUrl: string | undefined;
  #transcode: KeptFfmpeg | undefined;
  #grace: NodeJS.Timeout | undefined;

  constructor(private readonly world: LightCopyWorld) {}

  get isUp(): boolean {
    return (this.#transcode?.runningMs ?? 0) >= SETTLE_MS;
  }

  /** Called every few seconds while a page shows a preview. The copy ends soon after the last call. */
  want(sourceUrl: string): void {
    if (sourceUrl !== this.#sourceUrl) this.#start(sourceUrl);
    clearTimeout(this.#grace);
    this.#grace = setTimeout(() => {
      console.log('[lowres-preview] no preview activity within grace — stopping transcode');
      this.stop();
    }, GRACE_MS).unref();
  }

  stop(): void {
    clearTimeout(this.#grace);
    this.#transcode?.stop();
    this.#transcode = undefined;
    this.#sourceUrl = undefined;
  }

  #start(sourceUrl: string): void {
    this.stop();
    const publishUrl = previewPublishUrl({ sourcePathOrUrl: sourceUrl, ...this.world });
    if (!publishUrl) return;
    this.#sourceUrl = sourceUrl;
    console.log(`[lowres-preview] transcoding ${sourceUrl} → ${publishUrl} (~480p/24fps)`);
    this.#transcode = new KeptFfmpeg({
      name: 'lowres-preview',
      args: buildPreviewTranscodeArgs({ sourceUrl, publishUrl: forOwnPublisher(publishUrl) }),
      isBackground: true,
      onLine: (line) => looksLikeFfmpegError(line) && console.warn(`[lowres-preview] ${line}`),
      startFfmpeg: this.world.startFfmpeg,
    });
  }
}

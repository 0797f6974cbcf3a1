/** Publishes a light copy of the program for the preview on pages, for as long as pages ask for it. */
import type { StartFfmpeg } from '#platform/os/ffmpeg.ts';
import { forOwnPublisher } from '#platform/rtmp/index.ts';
import { looksLikeFfmpegError } from '../fan-out/ffmpeg-progress.ts';
import { KeptFfmpeg } from '../kept-ffmpeg.ts';
import { buildPreviewTranscodeArgs, previewPublishUrl } from './preview-flv.ts';

/** The copy ends when no page has asked for it for this long. Pages that show the preview ask every few seconds. */
const GRACE_MS = 8000;
/** An encode that can't work ends sooner than this. */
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

  /** The copy can be played. */
  get isUp(): boolean {
    return (this.#transcode?.runningMs ?? 0) >= SETTLE_MS;
  }

  /** A page shows `sourceUrl`. The copy ends if no page calls this again soon. */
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

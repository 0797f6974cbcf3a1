/**
 * Notices when the streamer's OBS sends another video format than H.264. The switcher and most platforms can't take
 * other formats.
 */
import type { PublishSession } from '#platform/rtmp/index.ts';
import { classifyVideo } from '#shared/irl/flv.ts';
import { readFirstVideo } from './first-video.ts';

/** How long a platform may take to accept the video format of the streamer's OBS, in ms. */
const TAKEN_WITHIN_MS = 10_000;

export interface ObsCodecWorld {
  /** Tells whether at least one destination is receiving the picture of the streamer's OBS at the moment. */
  readonly isTaken: () => boolean;
  readonly onChange: () => void;
}

export class ObsCodec {
  #foreignPublish: string | undefined;
  #isOverdue = false;
  #due: NodeJS.Timeout | undefined;

  constructor(private readonly world: ObsCodecWorld) {}

  get isForeign(): boolean {
    return this.#foreignPublish !== undefined;
  }

  /**
   * Whether the streamer's OBS sends another format than H.264, and no destination has accepted that format in time.
   */
  get isRefused(): boolean {
    return this.#isOverdue && !this.world.isTaken();
  }

  /**
   * Called when the streamer's OBS begins to stream. Reads the video codec from the first video message of the stream.
   */
  publishBegan(publish: PublishSession): void {
    readFirstVideo(publish, (payload) => {
      if (classifyVideo(payload).codec !== 'avc') this.#change(publish.id);
    });
  }

  publishEnded(publishId: string): void {
    if (publishId === this.#foreignPublish) this.#change(undefined);
  }

  #change(foreignPublish: string | undefined): void {
    this.#foreignPublish = foreignPublish;
    this.#isOverdue = false;
    clearTimeout(this.#due);
    if (this.isForeign) this.#due = setTimeout(() => this.#judge(), TAKEN_WITHIN_MS).unref();
    this.world.onChange();
  }

  #judge(): void {
    this.#isOverdue = !this.world.isTaken();
    this.world.onChange();
  }
}

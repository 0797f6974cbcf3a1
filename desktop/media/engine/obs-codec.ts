/** The switcher and most platforms take only H.264, but the streamer's OBS may send another video format. */
import type { PublishSession } from '#platform/rtmp/index.ts';
import { classifyVideo } from '#shared/irl/flv.ts';
import { readFirstVideo } from './first-video.ts';

/** How long a platform may take to accept another format. */
const TAKEN_WITHIN_MS = 10_000;

export interface ObsCodecWorld {
  /** Whether at least one destination gets the picture of the streamer's OBS. */
  readonly isTaken: () => boolean;
}

export class ObsCodec {
  #foreignPublish: string | undefined;
  #isOverdue = false;
  #due: NodeJS.Timeout | undefined;

  constructor(private readonly world: ObsCodecWorld) {}

  get isForeign(): boolean {
    return this.#foreignPublish !== undefined;
  }

  /** Whether no destination has accepted the other format in time. */
  get isRefused(): boolean {
    return this.#isOverdue && !this.world.isTaken();
  }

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
  }

  #judge(): void {
    this.#isOverdue = !this.world.isTaken();
  }
}

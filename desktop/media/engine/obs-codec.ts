/** Notices an OBS that sends another codec than H.264, which neither the switcher nor most destinations can take. */
import type { PublishSession } from '#platform/rtmp/index.ts';
import { classifyVideo } from '#shared/irl/flv.ts';

/** Time for a destination to accept the codec. */
const TAKEN_WITHIN_MS = 10_000;

export interface ObsCodecWorld {
  /** Whether any destination accepts the picture. */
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

  /** OBS sends another codec than H.264, and no destination has accepted the codec in time. */
  get isRefused(): boolean {
    return this.#isOverdue && !this.world.isTaken();
  }

  /** The first video message of a publish tells its codec. */
  publishBegan(publish: PublishSession): void {
    const untap = publish.tap(({ kind, payload }) => {
      if (kind !== 'video') return;
      untap();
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

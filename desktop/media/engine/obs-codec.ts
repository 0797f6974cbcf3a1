/** Notices an OBS that sends another codec than H.264, which the switcher can't take. */
import type { PublishSession } from '#platform/rtmp/index.ts';
import { classifyVideo } from '#shared/irl/flv.ts';

export class ObsCodec {
  #foreignPublish: string | undefined;

  constructor(private readonly onChange: () => void) {}

  get isForeign(): boolean {
    return this.#foreignPublish !== undefined;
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
    this.onChange();
  }
}

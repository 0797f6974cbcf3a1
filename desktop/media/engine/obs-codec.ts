/** The switcher and most platforms take only H.264, but the streamer's OBS may send another video format. */
import type { PublishSession } from '#platform/rtmp/index.ts';
import { classifyVideo } from '#shared/irl/flv.ts';
import { readFirstVideo } from './first-video.ts';

export class ObsCodec {
  #foreignPublish: string | undefined;

  get isForeign(): boolean {
    return this.#foreignPublish !== undefined;
  }

  publishBegan(publish: PublishSession): void {
    readFirstVideo(publish, (payload) => {
      if (classifyVideo(payload).codec !== 'avc') this.#foreignPublish = publish.id;
    });
  }

  publishEnded(publishId: string): void {
    if (publishId === this.#foreignPublish) this.#foreignPublish = undefined;
  }
}

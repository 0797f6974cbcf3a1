/** Tells a streamer who wants to be seen that nobody sees them. The app's window says so too, but is often hidden. */
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createNews } from '#shared/news.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/** Most troubles, such as a hiccup of the service, are over before that. */
const SURE_MS = 10_000;

/** Notifies the streamer once, with the latest reason, until the reason is gone, and again if the broadcast ends. */
export function createUnseenNews(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  const isNewStage = createNews<boolean>();
  let because: string | null = null;
  let telling: NodeJS.Timeout | undefined;
  const tell = () => because && tellStreamer({ title: 'Vesk.Stream — Nobody sees you', body: because });
  return ({ _shadow: { phase, unseenBecause } }) => {
    because = unseenBecause;
    if (isNewStage(phase === 'none') || !because) {
      clearTimeout(telling);
      telling = undefined;
    }
    if (because) telling ??= setTimeout(tell, SURE_MS).unref();
  };
}

/** Notifies streamers of what they must know. The app's window says so too, but is often hidden behind a game. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { StatusEvent, StreamerNews } from '#protocol/streaming-snapshot.ts';
import { createNews } from '#shared/news.ts';
import { isWanted } from '#shared/streaming/broadcast-phase.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/** Some platforms take a broadcast with a wrong key for some seconds before they refuse it, again and again. */
const OVER_MS = 20_000;
/** Such a platform is tried again within a minute. What lasts longer is told again, even if it came back at once. */
const LASTING_MS = 90_000;

/**
 * News with the same title is one trouble, and the text is its cause. A trouble that lasts for a while is told with the
 * cause that is known by then, and each further cause once. It is told again only after it has been over.
 */
export function createNotices(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  let present: readonly StreamerNews[] = [];
  /** By title: the troubles that are about to be told. */
  const waiting = new Map<string, NodeJS.Timeout>();
  /** By text: until when a cause needn't be told again at once. */
  const told = new Map<string, number>();
  const isNewStage = createNews<boolean>();
  const isTold = (text: string) => steadyNow() < (told.get(text) ?? 0);

  const tell = (title: string) => {
    waiting.delete(title);
    const { text: body = '' } = present.find((each) => each.title === title) ?? {};
    const isNew = !isTold(body);
    told.set(body, Infinity);
    if (isNew) tellStreamer({ title, body });
  };

  return ({ _shadow: { phase, news } }) => {
    // Each broadcast has its own news, and so has the time after it.
    if (isNewStage(isWanted(phase))) told.clear();
    for (const { title, text } of present) {
      if (news.some((each) => each.text === text)) continue;
      const wasTold = told.has(text);
      if (wasTold) told.set(text, steadyNow() + OVER_MS);
      // Otherwise the trouble goes on with another cause, and the streamer has yet to hear of it.
      if (!wasTold && news.some((each) => each.title === title)) continue;
      clearTimeout(waiting.get(title));
      waiting.delete(title);
    }
    present = news;
    for (const { title, text, afterSec } of news) {
      if (waiting.has(title) || told.get(text) === Infinity) continue;
      const waitMs = isTold(text) ? LASTING_MS : afterSec * 1000;
      waiting.set(title, setTimeout(tell, waitMs, title).unref());
    }
  };
}

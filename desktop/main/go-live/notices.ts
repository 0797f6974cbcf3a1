/** Notifies streamers of what they must know. The app's window says so too, but is often hidden behind a game. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createNews } from '#shared/news.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/** Some platforms take a broadcast with a wrong key for some seconds before they refuse it, again and again. */
const OVER_MS = 20_000;
/** Such a platform is tried again within a minute. What lasts longer is told again, even if it came back at once. */
const LASTING_MS = 90_000;

/** Tells each news once, if it stays true for a while, and again only after it has been over. */
export function createNotices(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  /** By text: the news that is true now. */
  const present = new Map<string, NodeJS.Timeout>();
  /** By text: until when told news needn't be told again at once. */
  const told = new Map<string, number>();
  const isNewStage = createNews<boolean>();
  return ({ _shadow: { phase, news } }) => {
    // Each broadcast has its own news, and so has the time after it.
    if (isNewStage(phase === 'none')) told.clear();
    for (const [text, telling] of present) {
      if (news.some((each) => each.text === text)) continue;
      clearTimeout(telling);
      present.delete(text);
      if (told.has(text)) told.set(text, steadyNow() + OVER_MS);
    }
    for (const { title, text, afterSec } of news) {
      if (present.has(text)) continue;
      const tell = () => {
        told.set(text, Infinity);
        tellStreamer({ title, body: text });
      };
      const isTold = steadyNow() < (told.get(text) ?? 0);
      present.set(text, setTimeout(tell, isTold ? LASTING_MS : afterSec * 1000).unref());
    }
  };
}

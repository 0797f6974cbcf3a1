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
 * News with the same title is one trouble, and the text is its cause. Tells each trouble that lasts for a while, with the
 * cause that is known by then, and later each other cause. The same is told again only after it has been over.
 */
export function createNotices(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  let present: readonly StreamerNews[] = [];
  /** By title: when to tell the trouble. */
  const planned = new Map<string, { readonly at: number; readonly timer: NodeJS.Timeout }>();
  /** By text: until when a cause needn't be told again at once. */
  const told = new Map<string, number>();
  const isTold = (text: string) => steadyNow() < (told.get(text) ?? 0);
  const isNewStage = createNews<boolean>();

  const tell = (title: string) => {
    planned.delete(title);
    const { text: body = '' } = present.find((each) => each.title === title) ?? {};
    const isNew = !isTold(body);
    told.set(body, Infinity);
    if (isNew) tellStreamer({ title, body });
  };

  /** Each cause can only bring the notification forward. */
  const plan = (title: string, inMs: number) => {
    const at = steadyNow() + inMs;
    const before = planned.get(title);
    if (before && before.at <= at) return;
    clearTimeout(before?.timer);
    planned.set(title, { at, timer: setTimeout(tell, inMs, title).unref() });
  };

  const take = (news: readonly StreamerNews[]) => {
    const before = present;
    present = news;
    for (const { title, text } of before) {
      if (told.has(text) && !news.some((each) => each.text === text)) told.set(text, steadyNow() + OVER_MS);
      if (news.some((each) => each.title === title)) continue;
      clearTimeout(planned.get(title)?.timer);
      planned.delete(title);
    }
    for (const { title, text, afterSec } of news) {
      if (before.some((each) => each.text === text)) continue;
      plan(title, isTold(text) ? LASTING_MS : afterSec * 1000);
    }
  };

  return ({ _shadow: { phase, news } }) => {
    // Each broadcast has its own news, and so has the time after it.
    if (isNewStage(isWanted(phase))) {
      take([]);
      told.clear();
    }
    take(news);
  };
}

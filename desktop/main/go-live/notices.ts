/** Notifies streamers of what they must know. The app's window says so too, but is often hidden behind a game. */
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createNews } from '#shared/news.ts';
import { isWanted } from '#shared/streaming/broadcast-phase.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

interface Trouble {
  /** How long it has lasted without being told, less the time for which it was gone meanwhile. */
  untoldSec: number;
  /** The second in which it was last there, or in which nobody could tell. */
  thereAt: number;
  /** The second in which viewers last saw the broadcast without it. */
  goneAt?: number;
  readonly overSec: number;
  readonly toldCauses: Set<string>;
}

/**
 * Tells each trouble once it has lasted for a while, with the cause of that moment, and later each other cause. The
 * trouble may be told again once viewers have seen the broadcast without it for a while, or if it comes back and lasts.
 */
export function createNotices(tellStreamer: TellStreamer) {
  const troubles = new Map<string, Trouble>();
  const isNewStage = createNews<boolean>();
  let latest: StatusEvent | undefined;
  let now = 0;

  const hear = (status: StatusEvent) => {
    latest = status;
    // Each broadcast has its own news, and so has the time after it.
    if (isNewStage(isWanted(status._shadow.phase))) troubles.clear();
  };

  /** Called once a second. */
  const look = () => {
    now += 1;
    if (!latest) return;
    const { news, phase, isTaken } = latest._shadow;
    // Until the platforms take the broadcast or refuse it, nobody can tell whether an earlier trouble is over.
    const canBeOver = !isWanted(phase) || (phase === 'on air' && isTaken);
    const present = new Set(news.map(({ title }) => title));
    for (const [title, trouble] of troubles) {
      const isGone = canBeOver && !present.has(title);
      trouble[isGone ? 'goneAt' : 'thereAt'] = now;
      if (isGone) trouble.untoldSec = Math.max(0, trouble.untoldSec - 1);
      if (now - trouble.thereAt > trouble.overSec) troubles.delete(title);
    }
    for (const { title, text, detail, afterSec, overSec } of news) {
      const trouble: Trouble = troubles.get(title) ?? { untoldSec: 0, thereAt: now, overSec, toldCauses: new Set() };
      troubles.set(title, trouble);
      // A platform that takes the broadcast for a moment at each try is tried again sooner.
      if (now - (trouble.goneAt ?? now) === 4 * overSec) trouble.toldCauses.clear();
      if (trouble.toldCauses.has(text) || ++trouble.untoldSec < afterSec) continue;
      trouble.untoldSec = 0;
      trouble.toldCauses.add(text);
      tellStreamer({ title, body: detail ? `${text} ${detail}` : text });
    }
  };

  return { hear, look };
}

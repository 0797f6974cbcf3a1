/** Notifies streamers of what they must know. The app's window says so too, but is often hidden behind a game. */
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createNews } from '#shared/news.ts';
import { isWanted } from '#shared/streaming/broadcast-phase.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

interface Trouble {
  /** How long it has lasted without being told, less the time for which it was gone meanwhile. */
  untoldSec: number;
  /** How long viewers have seen the broadcast without it, and without a break. */
  goneSec: number;
  overSec: number;
  readonly toldCauses: Set<string>;
}

/**
 * Tells each trouble once it has lasted for a while, with the cause of that moment, and later each other cause. The
 * trouble is over, and may be told again, once viewers have seen the broadcast without it for a while.
 */
export function createNotices(tellStreamer: TellStreamer) {
  const troubles = new Map<string, Trouble>();
  const isNewStage = createNews<boolean>();
  let latest: StatusEvent | undefined;

  const hear = (status: StatusEvent) => {
    latest = status;
    // Each broadcast has its own news, and so has the time after it.
    if (isNewStage(isWanted(status._shadow.phase))) troubles.clear();
  };

  /** Called once a second. */
  const look = () => {
    if (!latest) return;
    const { news, phase, isTaken } = latest._shadow;
    // Until the platforms take the broadcast or refuse it, nobody can tell whether an earlier trouble is over.
    const canBeOver = !isWanted(phase) || (phase === 'on air' && isTaken);
    const present = new Set(news.map(({ title }) => title));
    for (const [title, trouble] of troubles) {
      if (present.has(title)) continue;
      trouble.goneSec = canBeOver ? trouble.goneSec + 1 : 0;
      if (canBeOver) trouble.untoldSec = Math.max(0, trouble.untoldSec - 1);
      if (trouble.goneSec > trouble.overSec) troubles.delete(title);
    }
    for (const { title, text, detail, afterSec, overSec } of news) {
      const { untoldSec = 0, toldCauses = new Set<string>() } = troubles.get(title) ?? {};
      const trouble: Trouble = { untoldSec, toldCauses, goneSec: 0, overSec };
      troubles.set(title, trouble);
      if (trouble.toldCauses.has(text) || ++trouble.untoldSec < afterSec) continue;
      trouble.untoldSec = 0;
      trouble.toldCauses.add(text);
      tellStreamer({ title, body: detail ? `${text} ${detail}` : text });
    }
  };

  return { hear, look };
}

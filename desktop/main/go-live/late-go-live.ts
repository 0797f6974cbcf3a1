/**
 * Tells streamers if nothing is on air some time after their Go Live, whatever the reason: by then they look at their game,
 * and no longer at the page.
 */
import type { TellStreamer } from '../app/tell-streamer.ts';
import type { Word } from './latest-word.ts';

const LATE_MS = 25_000;

const ENDED_ELSEWHERE =
  'Your broadcast was ended on another device. If you have pressed Go Live since then, press it again.';
const NOT_BEGUN = 'Your broadcast has not begun yet, so nobody sees you. The app goes on trying until you press Stop.';

export interface LateGoLiveWorld {
  readonly latest: () => Pick<Word, 'says' | 'from' | 'at'>;
  /** Whether something is on air, or another notification tells why not. */
  readonly isAnswered: () => boolean;
  /** False if the app only waits for a source that the streamer has yet to turn on, such as the phone. */
  readonly isPictureDue: () => boolean;
  readonly tellStreamer: TellStreamer;
}

/** Returns a function to call at each Go Live. */
export function createLateGoLive({ latest, isAnswered, isPictureDue, tellStreamer }: LateGoLiveWorld) {
  let pressedAt = -Infinity;
  let looking: NodeJS.Timeout | undefined;
  const look = () => {
    looking = undefined;
    const { says, from, at } = latest();
    // The service has told of an end that may be older than this Go Live.
    const isEndedElsewhere = says === 'stop' && from === 'service' && at <= pressedAt;
    const body = isEndedElsewhere ? ENDED_ELSEWHERE : says === 'go live' && isPictureDue() ? NOT_BEGUN : undefined;
    if (body !== undefined && !isAnswered()) tellStreamer({ title: 'Vesk.Stream — You are not on air', body });
  };
  return ({ at }: Pick<Word, 'at'>, isAfterStop: boolean): void => {
    pressedAt = at;
    if (isAfterStop) {
      clearTimeout(looking);
      looking = undefined;
    }
    // A second press changes nothing about how long the streamer has been waiting.
    looking ??= setTimeout(look, LATE_MS).unref();
  };
}

/**
 * Tells streamers if nothing is on air some time after their Go Live, whatever the reason: by then they look at their game,
 * and no longer at the page.
 */
import type { TellStreamer } from '../app/tell-streamer.ts';
import type { Word } from './latest-word.ts';

const LATE_MS = 25_000;

const NOT_BEGUN = 'Your broadcast has not begun yet, so nobody sees you. The app goes on trying until you press Stop.';

export interface LateGoLiveWorld {
  readonly latest: () => Pick<Word, 'says'>;
  /** Whether something is on air, or another notification tells why not. */
  readonly isAnswered: () => boolean;
  /** False if the app only waits for a source that the streamer has yet to turn on, such as the phone. */
  readonly isPictureDue: () => boolean;
  readonly tellStreamer: TellStreamer;
}

/** Returns a function to call at each Go Live. */
export function createLateGoLive({ latest, isAnswered, isPictureDue, tellStreamer }: LateGoLiveWorld) {
  let looking: NodeJS.Timeout | undefined;
  const look = () => {
    looking = undefined;
    if (latest().says === 'go live' && isPictureDue() && !isAnswered())
      tellStreamer({ title: 'Vesk.Stream — You are not on air', body: NOT_BEGUN });
  };
  return (isAfterStop: boolean): void => {
    if (isAfterStop) {
      clearTimeout(looking);
      looking = undefined;
    }
    // A second press changes nothing about how long the streamer has been waiting.
    looking ??= setTimeout(look, LATE_MS).unref();
  };
}

/** Decides how long viewers see the Connection Lost card while the program waits for a source that has gone. */

/**
 * After this time, a source in another size replaces the card. Each platform then gets a new stream, which isn't worth
 * it for a short loss.
 */
const SHORT_LOSS_SEC = 30;

export interface Loss {
  /** Whether the streamer has ended the source. If not, its connection has broken, and it may come back by itself. */
  readonly hasEnded: boolean;
  /** How long viewers may wait for a lost source. 0 if the streamer has turned off the card. */
  readonly graceSec: number;
}

export interface CardTimes {
  /** After how many seconds a source in another size may take the place of the source that has gone. */
  readonly otherSizeSec: number;
}

export function cardTimes({ hasEnded, graceSec }: Loss): CardTimes {
  const shortSec = Math.min(SHORT_LOSS_SEC, graceSec);
  return { otherSizeSec: hasEnded ? 0 : shortSec };
}

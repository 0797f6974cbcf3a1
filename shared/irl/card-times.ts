/** How long viewers see the Connection Lost card. */

/** Long enough for a phone that comes out of a tunnel, or that takes over from OBS. */
const SHORT_WAIT_SEC = 30;
/** Long enough for a phone that only changes to another network. */
const HANDOVER_SEC = 5;

/** How the source that viewers saw last has gone. */
export type Loss =
  /** Its connection has broken, so the source may come back by itself. */
  | 'lost'
  /** The streamer has pressed "Stop Streaming" in OBS. */
  | 'stopped in OBS'
  /** The app no longer fetches the phone's picture, or has ended the studio. */
  | 'turned off';

/**
 * After how many seconds a source in another size replaces the card. Each platform then gets a new stream, which isn't
 * worth it for a short loss. `isNewer` is for a source that the streamer has started since the lost one: they may have
 * come home and ended the phone.
 */
export function otherSizeSec(hasEnded: boolean, isNewer: boolean, graceSec: number): number {
  return hasEnded ? 0 : Math.min(isNewer ? HANDOVER_SEC : SHORT_WAIT_SEC, graceSec);
}

/** After how many seconds a broadcast without any source is over. The streamer grants a lost source `graceSec`. */
export function cardSec(loss: Loss, graceSec: number, isGoLiveOrdered: boolean): number {
  if (loss === 'turned off') return 0;
  return loss === 'lost' || isGoLiveOrdered ? graceSec : Math.min(SHORT_WAIT_SEC, graceSec);
}

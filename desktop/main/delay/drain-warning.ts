/**
 * Warns the streamer, once for each Stop, that closing the app now would cut off viewers who still watch the end of the
 * delayed broadcast.
 */
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { errorText } from '#shared/error-text.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

export interface DrainWarningWorld {
  readonly tellStreamer: TellStreamer;
  readonly openStreamerWindow: () => void;
}

export function createDrainWarning({ tellStreamer, openStreamerWindow }: DrainWarningWorld) {
  let hasWarned = false;
  return ({ delayDrain }: Pick<StatusEvent, 'delayDrain'>): void => {
    // If no seconds of the broadcast are left to play, closing the app cuts nobody off.
    const isNew = delayDrain !== null && delayDrain.secondsLeft > 0 && !hasWarned;
    hasWarned = delayDrain !== null;
    if (!isNew) return;
    console.log(`[delay] ${delayDrain.message}`);
    try {
      openStreamerWindow();
    } catch (error) {
      console.warn(`[delay] the Streamer Mode window could not be opened: ${errorText(error)}`);
    }
    tellStreamer({ title: 'Vesk is still sending your delay', body: delayDrain.message });
  };
}

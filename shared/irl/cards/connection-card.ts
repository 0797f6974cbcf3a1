/**
 * Renders the Connection Lost card in the size of any program. Everything on the card lies in the middle square of its
 * picture, so that the card fits upright programs as well as wide ones.
 */
import { encoderArgs, resolveProfile, videoChain } from './card-profile.ts';
import type { CompositeCanvas } from '../source-switcher.ts';

/**
 * How many seconds a broadcast without any source waits for a source to come back, while viewers see the Connection
 * Lost card. Then the broadcast ends. The service can set another time.
 */
export const DEFAULT_RECONNECT_GRACE_SEC = 300;

/** The length of the Connection Lost card's video, in seconds. The video is played over and over. */
export const CONNECTION_CARD_SEC = 4;

/** Tells ffmpeg not to mark the end of the clip, because the clip is played over and over. */
export const ENDLESS = ['-flvflags', 'no_sequence_end'];

/**
 * Keeps ffmpeg from using the whole processor, because the card is rendered when a broadcast begins, while a game may
 * be running.
 */
const LIGHT = ['-threads', '1'];

/** Builds the ffmpeg arguments that read the card `cardPath` and write it to `outPath` in this size. */
export function fitConnectionCardArgs(cardPath: string, outPath: string, canvas: CompositeCanvas): string[] {
  const profile = resolveProfile(canvas);
  return [
    ['-y', '-hide_banner', '-loglevel', 'error', '-nostdin', ...LIGHT, '-i', cardPath],
    ['-vf', `crop=ih:ih,${videoChain(profile)}`],
    encoderArgs(profile, CONNECTION_CARD_SEC),
    ['-preset', 'veryfast', ...LIGHT],
    ENDLESS,
    ['-f', 'flv', outPath],
  ].flat();
}

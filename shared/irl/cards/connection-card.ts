/**
 * Brings the built-in Connection Lost card into the size of any program. All that the card shows is in the middle
 * square of its picture, so that it fits an upright program as well as a wide one.
 */
import { encoderArgs, resolveProfile, videoChain } from './card-profile.ts';
import type { CompositeCanvas } from '../source-switcher.ts';

/** How long viewers see the card while every source is gone, unless the service says otherwise. */
export const DEFAULT_RECONNECT_GRACE_SEC = 300;

/** The length of the card: one round of its animation, with two key frames. */
export const CONNECTION_CARD_SEC = 4;

/** Leaves out the marker for the end of a stream, since the clip is played over and over. */
export const ENDLESS = ['-flvflags', 'no_sequence_end'];

/** Uses a single core, since the card is rendered while the broadcast begins, beside the game. */
const LIGHT = ['-threads', '1'];

/** The ffmpeg arguments that write the card `cardPath` to `outPath` in this size. */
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

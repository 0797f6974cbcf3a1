/**
 * Brings the built-in Connection Lost card into the size of any program. All that it shows lies in the middle square of
 * its picture, on the colour that cards are padded with, so that it fills an upright picture as well as a wide one.
 */
import { encoderArgs, resolveProfile, videoChain } from './card-profile.ts';
import type { CompositeCanvas } from '../source-switcher.ts';

/** How long viewers see the card while every source is gone, unless the service says otherwise. */
export const DEFAULT_RECONNECT_GRACE_SEC = 300;

/** Two key frames; the card's movement repeats with it. */
export const CONNECTION_CARD_SEC = 4;

/** The marker for the end of a stream has no place in a clip that is played over and over. */
export const ENDLESS = ['-flvflags', 'no_sequence_end'];

/** One core: the card is rendered while the broadcast begins, beside the game. */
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

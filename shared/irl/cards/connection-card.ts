/**
 * The Connection Lost card in any size. Everything on it lies in the middle square, which also fits upright programs.
 */
import { encoderArgs, resolveProfile, videoChain } from './card-profile.ts';
import type { CompositeCanvas } from '../source-switcher.ts';

/** How long viewers see the card before a broadcast without any source ends. The service can set another time. */
export const DEFAULT_RECONNECT_GRACE_SEC = 300;

/** The card's video is played over and over. */
export const CONNECTION_CARD_SEC = 4;

/** Leaves out the mark for the end of the clip, because the clip is played over and over. */
export const ENDLESS = ['-flvflags', 'no_sequence_end'];

/** The card is rendered when a broadcast begins, while a game may be running. */
const LIGHT = ['-threads', '1'];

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

/**
 * The source that plays the service's music in the cloud studio. It stands in a corner of the picture, because the
 * streamer can't place it.
 */
import { asText } from '../outside-data.ts';
import { REFERENCE_FRAME, type MusicPlayerSource } from '../scene-schema/scene.ts';

export const MUSIC_PLAYER_SOURCE_ID = 'vesk-music-player';
/** The name of the music in OBS's audio mixer, whether the cloud studio or the app plays it. */
export const MUSIC_AUDIO_INPUT_NAME = 'Vesk Music Audio';
export const MUSIC_PLAYER_DIMS = { w: 200, h: 200 } as const;

/** The distance to the right and bottom edges of the picture, in pixels. */
const MARGIN = 24;

export function musicPlayerSource(
  token: string | null | undefined,
  frame?: { readonly w?: number; readonly h?: number } | null,
  z?: unknown,
): MusicPlayerSource {
  const { w, h } = frame?.w && frame.h ? { w: frame.w, h: frame.h } : REFERENCE_FRAME;
  return {
    id: MUSIC_PLAYER_SOURCE_ID,
    type: 'music-player',
    overlayToken: asText(token ?? ''),
    x: Math.max(0, w - MUSIC_PLAYER_DIMS.w - MARGIN),
    y: Math.max(0, h - MUSIC_PLAYER_DIMS.h - MARGIN),
    ...MUSIC_PLAYER_DIMS,
    z: typeof z === 'number' && Number.isFinite(z) ? z : 0,
    visible: true,
  };
}

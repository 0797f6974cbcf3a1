/**
 * Follows matches of games that don't report them to the app: a page of the service, in a hidden window, watches the
 * game's picture.
 */
import type { Feature } from '../app/feature.ts';
import { createVisionWindow, type VisionWindowWorld } from './vision-window.ts';

export interface VisionWorld extends VisionWindowWorld {
  /** Turns what the page has read from the game's picture into a report for the service, or says why it can't. */
  readonly ingestVisionReading: (reading: unknown) => { readonly ok: boolean; readonly reason?: string };
}

export function createVision({ ingestVisionReading, ...world }: VisionWorld) {
  const { window, close, ...hidden } = createVisionWindow(world);
  return {
    ...hidden,
    window,
    handlers: {
      'vision:reading'(reading, from) {
        const own = window();
        if (!own) return { ok: false, reason: 'no_vision_window' };
        // Other pages could be tricked into sending false reports.
        if (from.window.id !== own.id) return { ok: false, reason: 'wrong_window' };
        try {
          return ingestVisionReading(reading);
        } catch (error) {
          return { ok: false, reason: (error instanceof Error && error.message) || 'ingest failed' };
        }
      },
    },
    whenQuitting: () => ({ '[quit] vision window': close }),
  } satisfies Feature & Record<string, unknown>;
}

/** Some games don't report their matches. A page of the service watches their picture, in a hidden window. */
import type { Feature } from '../app/feature.ts';
import { createVisionWindow, type VisionWindowWorld } from './vision-window.ts';

export interface VisionWorld extends VisionWindowWorld {
  /** Turns a reading of the page into a report, or says why that isn't possible. */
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
        // Readings of other pages don't count: such a page could be made to send false readings.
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

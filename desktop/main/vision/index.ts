/** Games that tell nobody how a match stands are watched by a page of the service, in a hidden window. */
import type { Feature } from '../app/feature.ts';
import { createVisionWindow, type VisionWindowWorld } from './vision-window.ts';

export interface VisionWorld extends VisionWindowWorld {
  /** Makes a report of what the page has seen, or says why not. */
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
        // Any other page could be made to claim what is on the screen.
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

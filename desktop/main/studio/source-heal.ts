/**
 * A warm studio can go on publishing on a connection that leads nowhere any more. A Go Live that has found no picture
 * after a while lets it publish anew.
 */
import { errorText } from '#shared/error-text.ts';
import { restartStreamOutput } from '../managed-obs/index.ts';
import type { StreamingProxy } from '../media-link/index.ts';
import type { RunningStudio } from './keeper.ts';

export interface SourceHealWorld {
  readonly streaming: Pick<StreamingProxy, 'shadow' | 'activeSlot' | 'snapshot'>;
  readonly running: () => RunningStudio | undefined;
}

const LOOK_AFTER_MS = 5000;

/** To be called after each Go Live, with its mode; the latest one counts. */
export function createSourceHeal({ streaming, running }: SourceHealWorld): (mode: string) => void {
  let timer: NodeJS.Timeout | undefined;

  const look = async (mode: string) => {
    if (!running() || !streaming.shadow.isGoLiveOrdered) return;
    const [slot, { destinations, activeCloudHost }] = await Promise.all([streaming.activeSlot(), streaming.snapshot()]);
    const studio = running();
    const isSending = destinations.length > 0 || activeCloudHost !== null;
    if (!studio || slot === 'A' || slot === 'B' || isSending) return;
    console.warn(
      `[golive] studio armed + intent set but NO committed source (${mode}) — bouncing the OBS stream output to force a fresh /irl/A publish`,
    );
    await restartStreamOutput(studio.handle.ws);
  };

  return (mode) => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      look(mode).catch((error: unknown) =>
        console.error(`[golive] stream-output self-heal failed: ${errorText(error)}`),
      );
    }, LOOK_AFTER_MS).unref();
  };
}

/**
 * Holds the running OBS to what carries the broadcast. The streamer may open OBS and change anything there; these few
 * settings are put back within seconds.
 */
import type { Video } from '#protocol/bridge-records.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { computePipelineDrift, type StreamTarget } from './drift.ts';
import { enforcePipeline, getOutputSettings } from './output-settings.ts';
import { whileNotStreaming } from './stream.ts';

export interface GuardWorld {
  readonly obs: Pick<ObsClient, 'request' | 'gone'>;
  /** Left out while OBS streams to a platform by itself. */
  readonly streamTarget?: StreamTarget | undefined;
  readonly videoTarget: Video;
  /** Told once, however long the difference stays. */
  readonly onReverted: (reasons: readonly string[]) => void;
}

/** Answers how to have a look. */
export function createPipelineGuard({ obs, streamTarget, videoTarget, onReverted }: GuardWorld): () => Promise<void> {
  let isLooking = false;
  // Both last until OBS is as it should be.
  let hasInterrupted = false;
  let isTold = false;

  const look = async () => {
    const { video, stream } = await getOutputSettings(obs);
    // An OBS that doesn't say where it streams to has not been changed.
    const targets = { videoTarget, streamTarget: stream ? streamTarget : undefined };
    const drift = computePipelineDrift({ video, stream, ...targets });
    if (!drift.drift) {
      hasInterrupted = false;
      isTold = false;
      return;
    }
    const enforce = () => enforcePipeline(obs, { drift, ...targets, isQuiet: hasInterrupted });
    let enforced = await enforce();
    const wanted = [drift.stream, drift.video].filter((surface) => surface.drift).length;
    if (enforced.length < wanted && !hasInterrupted) {
      // OBS takes neither while it streams. Tried again and again, this would cut the broadcast every 5 s.
      hasInterrupted = true;
      enforced = await whileNotStreaming(obs, enforce);
    }
    if (enforced.length === 0 || isTold) return;
    isTold = true;
    const reasons = drift.reasons.join(', ');
    console.log(`[studio] enforce-on-drift: reverted ${reasons} — pipeline re-asserted (${enforced.join('+')})`);
    onReverted(drift.reasons);
  };

  return async () => {
    if (isLooking) return;
    isLooking = true;
    await look().catch(() => undefined); // OBS doesn't answer: the next look finds the same.
    isLooking = false;
  };
}

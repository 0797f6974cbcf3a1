/** Tells the streamer when their OBS, which says LIVE itself, is not on air. */
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/** Takes every status and tells each new reason once. */
export function createHeldObsNews(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  let told: string | null = null;
  return ({ _shadow: { obsHeldBecause } }) => {
    if (obsHeldBecause === told) return;
    told = obsHeldBecause;
    if (told) tellStreamer({ title: 'Vesk.Stream — OBS is not on air', body: told });
  };
}

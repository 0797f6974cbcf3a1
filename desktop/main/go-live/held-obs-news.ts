/** Tells the streamer when they are not on air, though their OBS says LIVE itself or they never pressed Stop. */
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/** Takes every status and tells each new reason once. */
export function createHeldObsNews(tellStreamer: TellStreamer): (status: StatusEvent) => void {
  let told: string | null = null;
  return ({ meta: { reason }, lastError, _shadow: { obsHeldBecause } }) => {
    const isEndedAlone = reason === 'ended-asleep' && obsHeldBecause === null;
    if (isEndedAlone && lastError) tellStreamer({ title: 'Vesk.Stream — You are not on air', body: lastError });
    if (obsHeldBecause === told) return;
    told = obsHeldBecause;
    if (told) tellStreamer({ title: 'Vesk.Stream — OBS is not on air', body: told });
  };
}

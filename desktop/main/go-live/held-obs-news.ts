/** Tells the streamer that they aren't on air, although their OBS shows "LIVE" or they never pressed Stop. */
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/** Notifies the streamer once for each new reason. Before that, `admitNewObs` may put the streamer's OBS on air. */
export function createHeldObsNews(
  tellStreamer: TellStreamer,
  admitNewObs: () => Promise<void>,
): (status: StatusEvent) => void {
  let told: string | null = null;
  return ({ meta: { reason }, lastError, _shadow: { obsHeldBecause } }) => {
    const isEndedAlone = reason === 'ended-asleep' && obsHeldBecause === null;
    if (isEndedAlone && lastError) tellStreamer({ title: 'Vesk.Stream — You are not on air', body: lastError });
    if (obsHeldBecause === told) return;
    told = obsHeldBecause;
    if (!obsHeldBecause) return;
    void admitNewObs().then(() => {
      if (told === obsHeldBecause) tellStreamer({ title: 'Vesk.Stream — OBS is not on air', body: told });
    });
  };
}

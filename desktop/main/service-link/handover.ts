/** Warns the streamer that another encoder publishes with their relay key. They have half a minute to keep it out. */
import { filledText, recordOf } from '#shared/outside-data.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/**
 * Call the returned function with `pendingHandover` from each status. It notifies the streamer once for each attempt.
 */
export function createHandoverNotice(tellStreamer: TellStreamer, openStreamerWindow: () => void) {
  let told: unknown;
  return (pendingHandover: unknown): void => {
    const { handoverId, requestingIp } = recordOf(pendingHandover);
    if (handoverId === told) return;
    told = handoverId;
    if (handoverId === undefined) return;
    tellStreamer({
      title: 'Vesk.Stream — Another device wants to broadcast',
      body: `An OBS connection from ${filledText(requestingIp) ?? 'unknown IP'} is trying to publish with your cloud-relay key. Auto-allow in 30 s. Click to decide.`,
      isUrgent: true,
    });
    openStreamerWindow();
  };
}

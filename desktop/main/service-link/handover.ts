/**
 * Warns the streamer that another device wants to broadcast with their key for the cloud relay. The relay lets it in
 * after 30 seconds if the streamer doesn't decide.
 */
import { createNews } from '#shared/news.ts';
import { filledText, recordOf } from '#shared/outside-data.ts';
import type { TellStreamer } from '../app/tell-streamer.ts';

/** Takes `pendingHandover` of each status, and notifies the streamer once for each device. */
export function createHandoverNotice(tellStreamer: TellStreamer, openStreamerWindow: () => void) {
  const isNew = createNews<unknown>();
  return (pendingHandover: unknown): void => {
    const { handoverId, requestingIp } = recordOf(pendingHandover);
    if (!isNew(handoverId) || handoverId === undefined) return;
    tellStreamer({
      title: 'Vesk.Stream — Another device wants to broadcast',
      body: `An OBS connection from ${filledText(requestingIp) ?? 'unknown IP'} is trying to publish with your cloud-relay key. Auto-allow in 30 s. Click to decide.`,
      isUrgent: true,
    });
    openStreamerWindow();
  };
}

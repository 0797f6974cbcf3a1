/** Starts the app's media process for tests of the stream delay. */
import { onTestFinished } from 'vitest';
import { forOwnPublisher } from '../../desktop/platform/rtmp/index.ts';
import type { ReceivedStream } from '../../dev/sinks/received-stream.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane, type MediaPlane } from '../support/media-plane.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

/** From the streamer's OBS to the platforms or to the relay, or from the hidden OBS to the platforms (`studio`). */
export type Way = 'platforms' | 'relay' | 'studio';

export interface DelayedPlane extends MediaPlane {
  /** What has arrived at the platform, or at the relay if the broadcast goes there. Oldest first. */
  readonly streams: () => readonly ReceivedStream[];
  readonly untilDelayIs: (sec: number) => Promise<unknown>;
}

export async function startDelayedPlane(way: Way): Promise<DelayedPlane> {
  const recordTo = temporaryFolder();
  const relay = await startSink({ recordTo });
  onTestFinished(() => relay.kill());
  const forward = { hostname: '127.0.0.1', rtmpPort: relay.port, key: 'relay_secret_0815' };
  const relayStatus = way === 'relay' ? forward : { enabled: false };
  const plane = await startMediaPlane({ platforms: 1, recordTo, relayStatus });
  if (way === 'studio') plane.streaming.setStudioActive(true);
  const untilDelayIs = (sec: number) =>
    eventually(async () => {
      const { phase, activeSec } = await plane.streaming.delayState();
      return phase === (sec === 0 ? 'off' : 'live') && Math.abs(activeSec - sec) <= 1;
    });
  const ingestUrl = way === 'studio' ? forOwnPublisher(`rtmp://127.0.0.1:${plane.rtmpPort}/irl/A`) : plane.ingestUrl;
  return {
    ...plane,
    ingestUrl,
    untilDelayIs,
    streams: () => (way === 'relay' ? relay : plane.sinks[0])?.streams ?? [],
  };
}

/** The streaming engine, as pages see it and may steer it. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { parseCloudRelayConfig } from '#shared/streaming/cloud-relay.ts';
import type { StreamingProxy } from '../media-link/streaming-proxy.ts';

export interface StreamingWorld {
  readonly streaming: StreamingProxy;
  readonly postDesktopState: () => void;
}

export function streamingHandlers({
  streaming,
  postDesktopState,
}: StreamingWorld): Pick<
  BridgeHandlers,
  'streaming.snapshot' | 'streaming.stopFanOut' | 'streaming.clearSummary' | 'cloudRelay.setConfig'
> {
  return {
    'streaming.snapshot': () => streaming.snapshot(),
    'streaming.stopFanOut': () => {
      streaming.stopFanOutOnly();
      return { ok: true };
    },
    'streaming.clearSummary': () => {
      streaming.clearLastSummary();
      return { ok: true };
    },
    'cloudRelay.setConfig': (status) => {
      // Taken for "cloud off", an empty push would tear a broadcast apart.
      if (Object.keys(status).length === 0) return { ok: true, ignored: 'empty snapshot' };
      streaming.setCloudRelayConfig(parseCloudRelayConfig(status));
      postDesktopState();
      return { ok: true };
    },
  };
}

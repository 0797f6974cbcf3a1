/** The streamer's platforms: each sink as one of the destinations that the service lists. */
import type { ServiceState } from '../../dev/service/routes.ts';
import type { Sink } from '../../dev/sinks/sink.ts';

/** The beginning of every platform's key. */
export const STREAM_KEY = 'live_secret_4711';

export function platformsAt(sinks: readonly Sink[]): ServiceState['destinations'] {
  return sinks.map(({ port }, index) => ({
    id: index + 1,
    platform: ['twitch', 'youtube', 'kick'][index] ?? 'custom',
    label: `Platform ${index + 1}`,
    isEnabled: true,
    key: { serverUrl: `rtmp://127.0.0.1:${port}/app`, streamKey: `${STREAM_KEY}_${index + 1}` },
  }));
}

/** The streamer's list of platforms, with a local server in place of each platform. */
import type { ServiceState } from '../../dev/service/routes.ts';
import type { Sink } from '../../dev/sinks/sink.ts';

/** Each platform's stream key also has the platform's number, for example `live_secret_4711_1`. */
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

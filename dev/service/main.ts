/** Runs the stand-in service on its own port, with three sinks as the streamer's platforms, until it is interrupted. */
import { startSink } from '../sinks/sink.ts';
import { startService } from './service.ts';

const platforms = [
  { id: 1, platform: 'twitch', label: 'Twitch' },
  { id: 2, platform: 'youtube', label: 'YouTube' },
  { id: 3, platform: 'kick', label: 'Kick' },
];

const service = await startService(3000);
service.state.destinations = await Promise.all(
  platforms.map(async (platform) => {
    const { port } = await startSink();
    const key = { serverUrl: `rtmp://127.0.0.1:${port}/live`, streamKey: `demo-${platform.platform}` };
    return { ...platform, isEnabled: true, key };
  }),
);
console.log(`[service] ${service.url}/app`);

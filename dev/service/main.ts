/** `npm start` runs this file beside the app: the stand-in for the service, and three for streaming platforms. */
import { errorText } from '#shared/error-text.ts';
import { recordOf } from '#shared/outside-data.ts';
import { startSink } from '../sinks/sink.ts';
import { demoChat } from './demo-chat.ts';
import { demoScenes } from './demo-scenes.ts';
import { startService } from './service.ts';

/** Where the app looks for the service after a start with `--local`. */
const PORT = 3000;

const platforms = [
  { id: 1, platform: 'twitch', label: 'Twitch' },
  { id: 2, platform: 'youtube', label: 'YouTube' },
  { id: 3, platform: 'kick', label: 'Kick' },
];

const service = await startService(PORT).catch((error: unknown) => {
  console.error(
    `[service] The app looks for its service on port ${PORT}, but that port can't be opened: ${errorText(error)}`,
  );
  process.exit(1);
});
service.state.isPreviewShown = true;
service.state.destinations = await Promise.all(
  platforms.map(async (platform) => {
    const { port } = await startSink();
    const key = { serverUrl: `rtmp://127.0.0.1:${port}/live`, streamKey: `demo-${platform.platform}` };
    return { ...platform, isEnabled: true, key };
  }),
);
service.state.chat = [demoChat(Date.now())];
service.state.scenes = demoScenes;
service.state.activeSceneId = 1;
// The app expects a server for the phone's picture, though no phone sends any here.
const phone = await startSink();
service.state.studioKey = { host: '127.0.0.1', rtmpPort: phone.port, studioKey: 'demo-phone' };
service.state.relayStatus = { enabled: false, shared: { width: 1280, height: 720, fps: 30 } };
console.log(`[service] ${service.url}/app`);

/** What the app last reported: "offline", "warm" (running but not on air) or "live". */
export const studioState = (): unknown =>
  recordOf(service.requests.findLast(({ path }) => path.endsWith('/desktop-state'))?.body).studioState;

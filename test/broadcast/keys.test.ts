/** If a server refuses the broadcast, ffmpeg's error message contains the stream key. */
import { expect, onTestFinished, test } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { publishTestPicture } from '../support/test-picture.ts';

const KEYS = {
  relay: 'relay_secret_0815',
  relaySource: 'source_secret_0815',
  studio: 'studio_secret_0815',
  platform: 'live_secret_0815',
  serverPassword: 'password_secret_0815',
  serverToken: 'token_secret_0815',
  leftInObs: 'forgotten_secret_0815',
};

test('no stream key is ever logged or shown, whoever refuses the broadcast', async () => {
  const relay = await startSink();
  onTestFinished(() => relay.kill());
  relay.setMood('refusing');
  const plane = await startMediaPlane({
    platforms: 2,
    relayStatus: {
      hostname: '127.0.0.1',
      rtmpPort: relay.port,
      key: KEYS.relay,
      irl: { enabled: true, fallbackKey: KEYS.relaySource },
    },
  });
  const [refusing, receiving] = plane.sinks;
  refusing?.setMood('refusing');
  plane.service.state.destinations = plane.sinks.map(({ port }, index) => ({
    id: index + 1,
    platform: 'custom',
    label: 'My server',
    isEnabled: true,
    key: {
      serverUrl: `rtmp://me:${KEYS.serverPassword}@127.0.0.1:${port}/app?token=${KEYS.serverToken}`,
      streamKey: KEYS.platform,
    },
  }));
  const relayStudioUrl = `rtmp://127.0.0.1:${await freePort()}/live/${KEYS.studio}`;
  plane.streaming.startIrl({ relayStudioUrl });
  plane.streaming.startHealthPull(relayStudioUrl);

  const forgotten = publishTestPicture(plane.ingestUrl.replace('rerududi', KEYS.leftInObs));
  await eventually(() => plane.said().includes('"reason":"rejected"'));
  await forgotten.stop();

  const picture = publishTestPicture(plane.ingestUrl);
  await eventually(() => relay.refusals > 0 && (refusing?.refusals ?? 0) > 1 && receiving?.isReceiving === true);
  expect(receiving?.latest?.path).toContain(KEYS.platform);
  await picture.stop();
  await eventually(() => plane.said().includes('"reason":"donePublish"'));
  expect(plane.said()).toContain('local-fallback');
  for (const key of Object.values(KEYS)) expect(plane.said()).not.toContain(key);
});

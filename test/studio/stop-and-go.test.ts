/** The streamer stops a broadcast, here or elsewhere, and goes live again a second later. The latest word counts. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { type Sink, startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { publishTestPicture } from '../support/test-picture.ts';
import { isWarm, startWithStudio } from './app-with-studio.ts';

/** The service's status is read every 5 s, and a launch of the studio or a delay may come on top. */
const PATIENCE = { timeoutMs: 30_000 };

test.each([
  ['the studio', 0],
  ["the streamer's OBS", 3],
])(
  'a Go Live a second after any Stop has %s on air again, with %i s of delay',
  async (source, delaySec) => {
    const relay = await startSink();
    onTestFinished(() => relay.kill());
    const { service, sinks: platforms, app } = await startWithStudio({ studioDesired: true, cloudEnabled: true });
    await isWarm(app);
    const isOnAir = (at: readonly Sink[]) => eventually(() => at.every(({ isReceiving }) => isReceiving), PATIENCE);
    const { state } = service;
    const change = (more: object) => (state.relayStatus = { ...state.relayStatus, ...more });
    const goLive = async () => expect(await app.ask('zorv.golive.start()')).toEqual({ ok: true, mode: 'local' });

    if (source !== 'the studio') {
      const picture = publishTestPicture(app.ingestUrl, { size: '640x360' });
      onTestFinished(() => picture.stop());
      await isOnAir(platforms);
      await app.ask('zorv.golive.stop()');
    }
    const stops = {
      here: () => app.ask('zorv.golive.stop()'),
      'on the phone': () => change({ forceEnd: true }),
      'at the service': () => change({ enabled: false, shared: { studioDesired: false, cloudEnabled: false } }),
    };
    for (const [where, stop] of Object.entries(stops)) {
      const isRelayed = where === 'at the service';
      if (isRelayed) change({ enabled: true, hostname: '127.0.0.1', rtmpPort: relay.port, key: 'relay' });
      await goLive();
      await isOnAir(isRelayed ? [relay] : platforms);
      if (delaySec > 0) {
        expect(await app.ask(`zorv.delay.set(${delaySec})`)).toMatchObject({ ok: true });
        await eventually(
          async () => expect(await app.ask('zorv.delay.state()')).toMatchObject({ phase: 'live' }),
          PATIENCE,
        );
      }
      await stop();
      await sleep(1000);
      await goLive();
      // By then the old broadcast would be over, and every status read.
      await sleep(delaySec * 1000 + 6000);
      await isOnAir(platforms);
      change({ forceEnd: false });
      await app.ask('zorv.golive.stop()');
      await eventually(() => platforms.every(({ isReceiving }) => !isReceiving), PATIENCE);
    }
  },
  120_000,
);

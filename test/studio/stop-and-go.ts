/** Tests that the latest press counts when the streamer stops a broadcast and soon goes live again. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished } from 'vitest';
import { recordOf } from '#shared/outside-data.ts';
import { type Sink, startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { publishTestPicture } from '../support/test-picture.ts';
import { isWarm, startWithStudio } from './app-with-studio.ts';
import { frameAt } from './colours.ts';

interface StopAndGo {
  /** Whether the streamer presses Go Live at once after the Stop, or only when viewers get nothing more. */
  readonly isAtOnce: boolean;
  readonly delaySec: number;
}

/**
 * Stops a broadcast in every possible way, and goes live again each time. With a `colour`, viewers see the streamer's
 * own OBS in this colour, otherwise the studio.
 */
export async function stopAndGo({ isAtOnce, delaySec }: StopAndGo, colour?: string): Promise<void> {
  const relay = await startSink();
  onTestFinished(() => relay.kill());
  const { service, sinks: platforms, app, obs } = await startWithStudio({ studioDesired: true, cloudEnabled: true });
  await isWarm(app);
  const isOnAir = (at: readonly Sink[]) => eventually(() => at.every(({ isReceiving }) => isReceiving));
  const isOffAir = () => eventually(() => [relay, ...platforms].every(({ isReceiving }) => !isReceiving));
  const { state } = service;
  const change = (more: object, shared = {}) =>
    (state.relayStatus = {
      ...state.relayStatus,
      ...more,
      shared: { ...recordOf(state.relayStatus.shared), ...shared },
    });
  const goLive = async () => expect(await app.ask('zorv.golive.start()')).toEqual({ ok: true, mode: 'local' });

  if (colour === undefined) {
    await goLive();
  } else {
    const picture = publishTestPicture(app.ingestUrl, { colour });
    onTestFinished(() => picture.stop());
  }
  await isOnAir(platforms);
  if (delaySec > 0) {
    expect(await app.ask(`zorv.delay.set(${delaySec})`)).toMatchObject({ ok: true });
    await eventually(async () => expect(await app.ask('zorv.delay.state()')).toMatchObject({ phase: 'live' }));
  }
  const studios = obs();
  const stops = {
    here: () => app.ask('zorv.golive.stop()'),
    'for everyone': () => change({ forceEnd: true }),
    'at the service': () => change({ enabled: false }, { studioDesired: false, cloudEnabled: false }),
  };
  for (const [where, stop] of Object.entries(stops)) {
    if (where === 'at the service') {
      change({ enabled: true, hostname: '127.0.0.1', rtmpPort: relay.port, key: 'relay' });
      await isOnAir([relay]);
    }
    await stop();
    if (!isAtOnce) await isOffAir();
    await sleep(1000);
    await goLive();
    // By then, the delay of the stopped broadcast is over and the app has read the service's latest status.
    await sleep(delaySec * 1000 + 6000);
    await isOnAir(platforms);
    const colours = (await Promise.all(platforms.map(frameAt))).map((frame) => frame?.at(0.5, 0.5));
    // The studio's picture is blue in this test.
    expect([where, colours]).toEqual([where, platforms.map(() => colour ?? 'blue')]);
    // The app must not have started another OBS.
    expect(obs()).toEqual(studios);
  }
}

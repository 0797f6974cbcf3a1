/** The streamer stops a broadcast, here or elsewhere, and goes live again soon after. The latest press counts. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished } from 'vitest';
import { recordOf } from '#shared/outside-data.ts';
import { type Sink, startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { publishTestPicture } from '../support/test-picture.ts';
import { isWarm, startWithStudio } from './app-with-studio.ts';
import { frameAt } from './colours.ts';

/** The service's status is read every 5 s, and a launch of the studio or a delay may come on top. */
const PATIENCE = { timeoutMs: 30_000 };

interface StopAndGo {
  /** Whether Go Live follows at once, or only after viewers have seen the Stop. */
  readonly isAtOnce: boolean;
  readonly delaySec: number;
}

/**
 * Goes live again after each way to stop. `colour` is the colour of the streamer's OBS; without it, the studio is on
 * air.
 */
export async function stopAndGo({ isAtOnce, delaySec }: StopAndGo, colour?: string): Promise<void> {
  const relay = await startSink();
  onTestFinished(() => relay.kill());
  const { service, sinks: platforms, app, obs } = await startWithStudio({ studioDesired: true, cloudEnabled: true });
  await isWarm(app);
  const isOnAir = (at: readonly Sink[]) => eventually(() => at.every(({ isReceiving }) => isReceiving), PATIENCE);
  const isOffAir = () => eventually(() => [relay, ...platforms].every(({ isReceiving }) => !isReceiving), PATIENCE);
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
    const picture = publishTestPicture(app.ingestUrl, { size: '640x360', colour });
    onTestFinished(() => picture.stop());
  }
  await isOnAir(platforms);
  if (delaySec > 0) {
    expect(await app.ask(`zorv.delay.set(${delaySec})`)).toMatchObject({ ok: true });
    await eventually(
      async () => expect(await app.ask('zorv.delay.state()')).toMatchObject({ phase: 'live' }),
      PATIENCE,
    );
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
    // By then the stopped broadcast's delay has played out, and the app has read the service's latest status.
    await sleep(delaySec * 1000 + 6000);
    await isOnAir(platforms);
    const colours = (await Promise.all(platforms.map(frameAt))).map((frame) => frame?.at(0.5, 0.5));
    // The stand-in for OBS's browser source draws a blue picture.
    expect([where, colours]).toEqual([where, platforms.map(() => colour ?? 'blue')]);
    // A second studio would take over as soon as it has started, so none may run.
    expect(obs()).toEqual(studios);
  }
}

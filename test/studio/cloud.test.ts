import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startService } from '../../dev/service/service.ts';
import { type Sink, startSink } from '../../dev/sinks/sink.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { publishTestPicture } from '../support/test-picture.ts';
import { isWarm, startWithStudio } from './app-with-studio.ts';

/**
 * In the first 10 s after its start, the app doesn't carry out a Go Live from the phone, because the streamer may
 * already have cancelled it.
 */

async function startCloud() {
  const sink = await startSink();
  onTestFinished(() => sink.kill());
  return sink;
}

const relayAt = ({ port }: Sink) => ({ hostname: '127.0.0.1', rtmpPort: port, key: 'relay-key' });

/** The relay of this test sends nothing on, so the platform gets a stream only if the app sends there by mistake. */
async function goLiveOverRelay() {
  const [service, relay, platform] = [await startService(), await startCloud(), await startCloud()];
  onTestFinished(() => service.close());
  service.state.destinations = platformsAt([platform]);
  service.state.relayStatus = { ...relayAt(relay), enabled: false, shared: { studioDesired: true } };
  const app = await startApp({ service });
  await eventually(async () => expect(await app.ask('document.body.innerText')).toMatch(/Ready/));

  expect(await app.ask("zorv.golive.start({ mode: 'cloud' })")).toEqual({ ok: true, mode: 'cloud' });
  const picture = publishTestPicture(app.ingestUrl);
  onTestFinished(() => picture.stop());
  await eventually(() => relay.isReceiving);
  return { service, relay, platform, app };
}

test("after a Stop the relay still sends the delayed part, and the PC doesn't send to a platform itself", async () => {
  const { service, relay, platform, app } = await goLiveOverRelay();
  expect(await app.ask('zorv.delay.set(15)')).toMatchObject({ ok: true, targetSec: 15 });
  const isDelayed = async () => expect(await app.ask('zorv.delay.state()')).toMatchObject({ phase: 'live' });
  await eventually(isDelayed);

  const stoppedAt = Date.now();
  expect(await app.ask("zorv.golive.stop({ mode: 'cloud' })")).toEqual({ ok: true });
  expect(service.state.relayStatus.enabled).toBe(false);
  await eventually(() => relay.latest?.end !== undefined);
  expect(Date.now() - stoppedAt).toBeGreaterThan(12_000);
  await sleep(3000);
  expect([relay.streams.map(({ end }) => end?.how), platform.streams]).toEqual([['unpublished'], []]);
});

test("the picture of the streamer's OBS goes to the relay, and nowhere after a Stop", async () => {
  const { service, relay, platform, app } = await goLiveOverRelay();
  service.troubles.set('/api/streaming/relay/disable', { status: 503 });
  expect(await app.ask("zorv.golive.stop({ mode: 'cloud' })")).toEqual({ ok: true });
  await eventually(() => relay.latest?.end !== undefined);
  service.troubles.clear();
  await eventually(() => service.state.relayStatus.enabled === false);
  await sleep(12_000);
  expect([relay.streams.length, platform.streams.length]).toEqual([1, 0]);

  expect(await app.ask("zorv.golive.start({ mode: 'cloud' })")).toEqual({ ok: true, mode: 'cloud' });
  await eventually(() => relay.isReceiving);
});

test('after Go Live on the phone, the PC sends the picture of the hidden OBS to the relay, and only once', async () => {
  const relay = await startCloud();
  const { service, sinks, app } = await startWithStudio();
  await isWarm(app);
  const { state } = service;
  const remoteGoLive = { by: 'phone', since: 1, setup: 'pc_studio' };
  state.relayStatus = { ...state.relayStatus, ...relayAt(relay), remoteGoLive };
  await eventually(() => relay.isReceiving);
  await sleep(6000);
  const acks = service.requests.filter(({ path }) => path.endsWith('/remote-golive/ack'));
  expect(acks.map(({ body }) => body)).toEqual([{ since: 1, outcome: 'started' }]);
  expect(sinks.flatMap(({ streams }) => streams)).toEqual([]);
});

test('the relay sends the delayed part to its end, even if the streamer turns the studio off', async () => {
  const relay = await startCloud();
  const { service, sinks, app } = await startWithStudio({ studioDesired: true, cloudEnabled: true });
  await isWarm(app);
  service.state.relayStatus = { ...service.state.relayStatus, ...relayAt(relay), enabled: true };
  await app.ask('zorv.golive.start()');
  await eventually(() => relay.isReceiving);
  await app.ask('zorv.delay.set(8)');
  await eventually(async () => expect(await app.ask('zorv.delay.state()')).toMatchObject({ phase: 'live' }));

  const stoppedAt = performance.now();
  expect(await app.ask('zorv.studio.stop()')).toEqual({ ok: true });
  const isSessionEnded = () => service.requests.some(({ path }) => path === '/api/streaming/relay/stop');
  await eventually(() => relay.latest?.end !== undefined || isSessionEnded());
  expect(performance.now() - stoppedAt).toBeGreaterThan(7000);
  await eventually(isSessionEnded);
  expect([relay.streams.length, ...sinks.map(({ streams }) => streams.length)]).toEqual([1, 0, 0]);
});

test('the cloud studio gets the picture as soon as it is ready, until the phone takes its place', async () => {
  const pod = await startCloud();
  const flags = { studioDesired: true, cloudStudioEnabled: true, cloudEnabled: true };
  const { service, sinks, app } = await startWithStudio(flags);
  const { state } = service;
  await isWarm(app);
  await app.ask('globalThis.busy = []; void zorv.cloudStudio.onInputBusy((event) => busy.push(event))');
  const press = () => app.ask("zorv.golive.start({ mode: 'cloud-studio' })");

  expect(await press()).toEqual({ ok: true, mode: 'cloud-studio' });
  state.cloudStudio = { status: 200, body: { podReady: false, status: 'ready' } };
  const waiting = { cloudStudioWaiting: true, cloudStudioWaitReason: 'booting', studioState: 'warm' };
  await eventually(async () => expect(await app.ask('zorv.desktop.state()')).toMatchObject(waiting));
  expect(pod.streams).toEqual([]);

  const ready = {
    podReady: true,
    ingestHost: '127.0.0.1',
    ingestPort: pod.port,
    sessionKey: 'pod-key',
    sessionId: 's1',
  };
  state.cloudStudio = { status: 200, body: ready };
  await eventually(() => pod.isReceiving);

  state.relayStatus = { ...state.relayStatus, cloudStudioInputOwner: 'phone' };
  await eventually(() => pod.latest?.end !== undefined);
  const ended = { studioState: 'warm', lastStopReason: { reason: 'cloud-studio-input-phone' } };
  await eventually(async () => expect(await app.ask('zorv.desktop.state()')).toMatchObject(ended));
  expect(await app.ask('busy')).toEqual([]);

  state.cloudStudio = { status: 409, body: { error: 'input_busy', owner: 'phone', ownerName: 'Pixel' } };
  expect(await app.ask('zorv.cloudStudio.takeover()')).toEqual({ ok: false, error: 'no_pending_takeover' });
  expect(await press()).toEqual({ ok: false, error: 'input_busy', owner: 'phone', ownerName: 'Pixel' });
  expect(await app.ask('busy')).toMatchObject([{ owner: 'phone', ownerName: 'Pixel' }]);

  state.cloudStudio = { status: 200, body: ready };
  state.relayStatus = { ...state.relayStatus, cloudStudioInputOwner: 'desktop' };
  expect(await app.ask('zorv.cloudStudio.takeover()')).toEqual({ ok: true, mode: 'cloud-studio' });
  await eventually(() => pod.isReceiving);
  expect(sinks.flatMap(({ streams }) => streams)).toEqual([]);
  expect(app.log()).not.toContain('pod-key');
});

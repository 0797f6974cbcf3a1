/** Starts the whole app with a real OBS as its studio, and with stand-ins for the service and two platforms. */
import { join } from 'node:path';
import { expect, onTestFailed, onTestFinished } from 'vitest';
import { connectObs } from '../../desktop/main/managed-obs/connection/obs-client.ts';
import { call } from '../../desktop/main/managed-obs/connection/requests.ts';
import { installObs } from '../../dev/obs/install.ts';
import { startService } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { type App, startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { platformsAt } from '../support/platforms.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { sceneOf, text } from './scenes.ts';
import { STUDIO_KEY } from './start-studio.ts';

/** To continue an earlier run of the app, pass the `folder` of that run. */
export async function startWithStudio(
  shared: object = {},
  folder = temporaryFolder(),
  scenes = [sceneOf(1, [text('t', '#ff0000', {})])],
) {
  const service = await startService();
  const sinks = [await startSink(), await startSink()];
  // The app expects a server for the phone's picture.
  const phoneServer = await startSink();
  onTestFinished(async () => {
    await Promise.all([service.close(), ...[...sinks, phoneServer].map((sink) => sink.kill())]);
  });
  const { state } = service;
  state.destinations = platformsAt(sinks);
  state.studioKey = { host: '127.0.0.1', rtmpPort: phoneServer.port, studioKey: STUDIO_KEY };
  state.scenes = scenes;
  state.relayStatus = { enabled: false, shared: { width: 854, height: 480, fps: 30, ...shared } };
  const resources = temporaryFolder();
  installObs(join(resources, 'obs'));
  const env = { TEST_RESOURCES: resources, VESK_OBS_PORT: String(await freePort()), OBS_MAY_ROUND: '1' };
  const app = await startApp({ service, env, folder });
  onTestFailed(() => console.error(app.log()));
  const obs = () => app.processes().filter((line) => line.includes('obs64.exe') && !line.includes('watchdog'));
  return { service, sinks, phoneServer, app, obs };
}

export const isWarm = (app: App) =>
  eventually(async () => expect(await app.ask('zorv.desktop.state()')).toMatchObject({ studioState: 'warm' }));

/** Takes a line that `obs()` has returned. */
export const pidOf = (line = '') => Number(line.split(' ')[0]);

export const killMediaProcess = (app: App) =>
  process.kill(Number(/.*media process started pid=(\d+)/s.exec(app.log())?.[1]), 'SIGKILL');

/** Controls the studio's OBS as a program for stream control would. Returns a function that sends a request. */
export async function remoteControl({ app }: { readonly app: App }) {
  const obs = await connectObs((await app.ask('zorv.obs.externalControl.get()')) as never);
  onTestFinished(() => obs.close());
  return (type: string, data = {}) => call(obs, type, data);
}

/** Runs the app as it ships: packed for Windows, and started by the stand-in for Electron. */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { beforeAll, beforeEach, expect, onTestFailed, onTestFinished, test } from 'vitest';
import * as files from '../../desktop/main/app/files.ts';
import { type Service, startService } from '../../dev/service/service.ts';
import { type Sink, startSink } from '../../dev/sinks/sink.ts';
import type { ElectronRig } from '../electron/electron.ts';
import { installElectron } from '../electron/install.mjs';
import { type App, startApp } from '../support/app.ts';
import { hasEnded } from '../support/end-process.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { platformsAt } from '../support/platforms.ts';
import { lay, temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';
import { type PackedApp, packApp } from './pack.ts';

/**
 * The tests in this file share one package, because packing runs the whole of electron-builder.
 * What a test adds under `packed.resources` is still there for the tests after it.
 */
let packed: PackedApp;
let electron: string;
beforeAll(async () => {
  // Packing has to come first, because the folder for the module `electron` is derived from the
  // path of the package.
  packed = packApp();
  // Node.js looks for the module `electron` in the folders above the app.
  electron = await installElectron(join(packed.resources, '..'));
});

let service: Service;
let sink: Sink;
let app: App;
// Each test gets a service and a sink of its own, so counts start at zero: `relayStops()` sees
// just the requests of this test, and `sink.streams[0]` is its first broadcast.
beforeEach(async () => {
  service = await startService();
  sink = await startSink();
  service.state.destinations = platformsAt([sink]);
  onTestFinished(async () => {
    await Promise.all([service.close(), sink.kill()]);
  });
});

/**
 * Starts the packed program with an empty user folder. The preferences have to be on disk before
 * the app starts. Entries of `env` come last and so win over the ones set here.
 */
async function start(env = {}): Promise<void> {
  const folder = temporaryFolder();
  // The packed obs64.exe is an empty file that could not run, so the app is told not to start OBS
  // at launch.
  const prefs = { adsGameState: { port: await freePort() }, obsAtLaunch: false };
  writeFileSync(join(folder, 'app-prefs.json'), JSON.stringify(prefs));
  app = await startApp({
    service,
    program: electron,
    args: [packed.main, `--user-data-dir=${folder}`],
    folder,
    env: { VESK_FFMPEG: packed.ffmpeg, ...env },
  });
  onTestFailed(() => console.error(app.log()));
}

/**
 * Brings the app to the point where the platform receives the broadcast. The steps build on each
 * other: the page answers, then the media process listens, then the picture is published. A
 * picture published earlier could find nobody at the ingest address.
 */
async function goLive(): Promise<void> {
  await eventually(async () => expect(await app.ask('zorv.appVersion()')).toBe('0.0.1'));
  // The window may open before the media process listens.
  await eventually(async () =>
    expect(await app.ask('zorv.streaming.snapshot()')).toMatchObject({ state: 'listening' }),
  );
  const picture = publishTestPicture(app.ingestUrl);
  onTestFinished(() => picture.stop());
  await eventually(() => sink.isReceiving);
}

/**
 * A function and not a value, because the tests compare the count before and after the app ends.
 */
const relayStops = () => service.requests.filter(({ path }) => path === '/api/streaming/relay/stop').length;

test('the packed app shows the page of the service, broadcasts and quits', async () => {
  for (const path of ['bin/64bit/obs64.exe', 'data/obs-studio/themes/ZorvStream.ovt']) {
    expect(existsSync(join(packed.resources, 'obs', path)), path).toBe(true);
  }
  await start();
  await goLive();
  // Without this check, a stop request sent during the broadcast could pass for the one that
  // quitting has to send.
  expect(relayStops()).toBe(0);
  await app.quit();
  // There is no waiting here: the request must have reached the service by the time `quit`
  // resolves.
  expect(relayStops()).toBe(1);
  await eventually(() => expect(app.processes()).toEqual([]));
  expect(sink.streams[0]?.end?.how).toBe('unpublished');
});

// Takes each path that files.ts exports, relative to the source folder, and looks for it at the
// same place beside the packed main script. For example, `pages/a.html` below `desktop/main/app`
// must exist as `pages/a.html` in the folder of `packed.main`. The comparison with an empty list
// makes a failure name the missing paths.
test('every file that the app looks for is in the package', () => {
  const code = fileURLToPath(new URL('../../desktop/main/app', import.meta.url));
  const pathOf = (file: string | URL) => (typeof file === 'string' ? file : fileURLToPath(file));
  const paths = Object.values(files).map((file) => join(dirname(packed.main), relative(code, pathOf(file))));
  expect(paths.filter((path) => !existsSync(path))).toEqual([]);
});

test('the packed app downloads a new version, and starts its installer once the streamer agrees', async () => {
  const setup = 'the new version';
  // The updater compares the download with this checksum, so it has to be made from the same text
  // that the server sends. The text is plain ASCII, so its length of 15 characters is also its
  // size in bytes.
  const sha512 = createHash('sha512').update(setup).digest('base64');
  const news = JSON.stringify({ version: '0.0.2', files: [{ url: 'setup.exe', sha512, size: setup.length }] });
  // Drops the query before the lookup, so `/latest-linux.yml?x=1` still finds the news. Other
  // paths give `undefined` and with it a 404. The news can be JSON because YAML parsers read JSON
  // too.
  const server = createServer(({ url = '' }, response) => {
    // On Windows, the updater asks for latest.yml.
    const file = { '/latest-linux.yml': news, '/setup.exe': setup }[url.replace(/\?.*/, '')];
    response.writeHead(file ? 200 : 404).end(file);
  });
  // Port 0 lets the system choose a free port, which `address()` knows only once the server
  // listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  lay(
    join(packed.resources, 'app-update.yml'),
    JSON.stringify({ provider: 'generic', url, updaterCacheDirName: 'new' }),
  );
  // The updater calls this program for an installer that it may not start itself.
  const started = join(packed.resources, 'started');
  // Writes its arguments to the file `started`, which is how the test learns that the installer
  // would have run, and with which flags.
  lay(join(packed.resources, 'elevate.exe'), `#!/bin/sh\necho "$@" > ${started}\n`);
  chmodSync(join(packed.resources, 'elevate.exe'), 0o755);

  await start({ RERUDUDI_AUTOUPDATE: '1' });
  // `void` makes the callback return nothing instead of the function that it has just assigned.
  await app.run((shell) => void ((shell as unknown as ElectronRig).streamer.press = () => 0));
  // The test never asks the app to quit: it has to end by itself to make way for the installer.
  await eventually(() => hasEnded(app.process));
  expect(app.process.exitCode).toBe(0);
  // The script is a process of its own and may write its file after the app has ended, hence the
  // retries.
  await eventually(() => expect(readFileSync(started, 'utf8')).toMatch(/setup\.exe --updated \/S --force-run/));
});

test('when Windows ends the session during a broadcast, the relay hears of the end, and so do the platforms', async () => {
  await start();
  await goLive();
  // The timer lets this call return to the test before the app starts to end.
  await app.run((shell) => void setTimeout((shell as unknown as ElectronRig).app.endSession));
  // Once no process is left, no further request can come, so the count of exactly one is final.
  await eventually(() => expect(app.processes()).toEqual([]));
  expect(relayStops()).toBe(1);
  expect(sink.streams[0]?.end?.how).toBe('unpublished');
});

/** Starts the studio with the given scenes for a benchmark. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { connectObs } from '../../../desktop/main/managed-obs/connection/obs-client.ts';
import { startStudio } from '../../../desktop/main/managed-obs/launch/start-studio.ts';
import { apiFetchTo } from '../../../test/support/api-fetch.ts';
import { createLaunchWorld } from '../../obs/launch-world.ts';
import type { SceneRow } from '../../service/scenes.ts';
import { startService } from '../../service/service.ts';
import { startSink } from '../../sinks/sink.ts';

/**
 * The service and the sink start first, because the launch world needs the service's address and
 * the studio needs the sink's port to publish to. The caller owns what it gets back and must call
 * `stop`, which ends the processes and removes the folder.
 */
export async function startStudioWith(scenes: readonly SceneRow[]) {
  const folder = mkdtempSync(join(tmpdir(), 'vesk-bench-'));
  const [service, sink] = [await startService(), await startSink()];
  service.state.studioKey = { host: '127.0.0.1', rtmpPort: 9, studioKey: 'bench' };
  // Copied, so that the service never holds the caller's readonly array.
  service.state.scenes = [...scenes];
  const world = await createLaunchWorld(folder, service.url);
  const [apiFetch, password] = [apiFetchTo(service.url), 'bench-password'];
  const publishUrl = `rtmp://127.0.0.1:${sink.port}/irl/A`;
  const video = { width: 1280, height: 720, fps: 30 };
  const handle = await startStudio({ apiFetch, publishUrl, password, video }, world);
  // Reads the port at each call and opens a further connection. `stop` closes only `bare`, so
  // callers close the others themselves.
  const connect = () => connectObs({ port: world.port ?? 0, password });
  const bare = await connect();
  return {
    folder,
    service,
    apiFetch,
    obsBaseDir: world.install.baseDir,
    handle,
    bare,
    connect,
    /** How many frames OBS has drawn or encoded too late since its start. */
    lateFrames: async () => {
      // Both counters run since OBS started, so the cost of an interval is the difference of two
      // readings: 120 before and 127 after mean 7 late frames.
      const { renderSkippedFrames, outputSkippedFrames } = await bare.request('GetStats');
      return Number(renderSkippedFrames) + Number(outputSkippedFrames);
    },
    // Goes from the user to the used: the studio ends before the service and sink it talks to, and
    // the folder goes last. `lateFrames` can't be called afterwards, as `bare` is closed.
    async stop() {
      bare.close();
      await handle.stop();
      await Promise.all([service.close(), sink.kill()]);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

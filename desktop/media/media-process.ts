/** The media process: receives its port from the main process, then runs the streaming engine behind it. */
import { readConfig } from '#platform/os/config.ts';
import { receiveParentPort } from '#platform/shell/parent-port.ts';
import { Streaming } from './engine/streaming.ts';
import { createMediaHost } from './media-host.ts';

const LAG_TICK_MS = 500;
const LAG_LIMIT_MS = 1000;

const hasParent = receiveParentPort((port) => {
  createMediaHost(
    port,
    (host) =>
      new Streaming({
        config: readConfig([], process.env),
        host,
        flvOrigin: process.env['VESK_FLV_ORIGIN'] || '*',
        multitrack: process.env['RERUDUDI_DESKTOP_MULTITRACK'] === '1',
      }),
  );
  if (process.env['RERUDUDI_MEDIA_PERF'] === '1') monitorLag();
  console.log('[media-process] media plane online (ingest, fan-out)');
});
if (!hasParent) console.error('[media-process] no main process: the media plane cannot receive its port and will not start');

/** Says when this process could not keep up; it forgives nothing. */
function monitorLag(): void {
  console.log('[media-perf] media-process event-loop-lag monitor armed (acceptance diagnostic)');
  let lastTick = Date.now();
  setInterval(() => {
    const lateness = Date.now() - lastTick - LAG_TICK_MS;
    lastTick = Date.now();
    if (lateness < LAG_LIMIT_MS) return;
    console.warn(`[media-perf] media event-loop stalled ~${lateness}ms (ingestion should be unaffected by a MAIN stall)`);
  }, LAG_TICK_MS).unref();
}

/** Starts the media process, which gets its connection from the main process and ends soon after it. */
import { readConfig } from '#platform/os/config.ts';
import { watchEventLoop } from '#platform/os/event-loop.ts';
import { readFlags } from '#platform/os/flags.ts';
import { killProcessTree, onParentGone } from '#platform/os/process-tree.ts';
import { receiveParentPort } from '#platform/shell/parent-port.ts';
import { createMediaPlane } from './media-plane.ts';

const STALL_MS = 1000;
/** How long the streams to the platforms may take to end properly after the main process has ended. */
const LAST_WORDS_MS = 2000;

const hasParent = receiveParentPort((port) => {
  const flags = readFlags();
  const flvOrigin = process.env.VESK_FLV_ORIGIN || '*';
  const streaming = createMediaPlane(port, { config: readConfig([], process.env), flags, flvOrigin });
  // Only the main process reads the log. After its end, writing fails, but this process must go on for a moment.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  onParentGone(() => {
    streaming.stop();
    setTimeout(() => void killProcessTree(process.pid), LAST_WORDS_MS);
  });
  if (flags.mediaPerf) monitorEventLoop();
  console.log('[media-process] media plane online (ingest, switcher, fan-out)');
});
if (!hasParent) {
  console.error('[media-process] no main process: the media plane cannot receive its port and will not start');
}

function monitorEventLoop(): void {
  console.log('[media-perf] media-process event-loop-lag monitor armed (acceptance diagnostic)');
  watchEventLoop(STALL_MS, (stallMs) => {
    const length = Math.round(stallMs);
    console.warn(`[media-perf] media event-loop stalled ~${length}ms (ingestion should be unaffected by a MAIN stall)`);
  });
}

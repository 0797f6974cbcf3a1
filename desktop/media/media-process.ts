/**
 * The media process: receives its port from the main process, then runs the streaming engine behind it, for as long as
 * there is a main process.
 */
import { readConfig } from '#platform/os/config.ts';
import { watchEventLoop } from '#platform/os/event-loop.ts';
import { readFlags } from '#platform/os/flags.ts';
import { killProcessTree, onParentGone } from '#platform/os/process-tree.ts';
import { receiveParentPort } from '#platform/shell/parent-port.ts';
import { createMediaPlane } from './media-plane.ts';

const STALL_MS = 1000;
/** How long the streams to the platforms may take to end in order once the main process is gone. */
const LAST_WORDS_MS = 2000;

const hasParent = receiveParentPort((port) => {
  const flags = readFlags();
  const flvOrigin = process.env.VESK_FLV_ORIGIN || '*';
  const streaming = createMediaPlane(port, { config: readConfig([], process.env), flags, flvOrigin });
  // Only the main process reads the log: when it is gone, a failed write must not end this process.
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

/** Only logs when this process could not keep up. */
function monitorEventLoop(): void {
  console.log('[media-perf] media-process event-loop-lag monitor armed (acceptance diagnostic)');
  watchEventLoop(STALL_MS, (stallMs) => {
    const length = Math.round(stallMs);
    console.warn(`[media-perf] media event-loop stalled ~${length}ms (ingestion should be unaffected by a MAIN stall)`);
  });
}

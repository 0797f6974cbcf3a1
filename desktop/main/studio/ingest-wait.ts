/** Waits for the local ingest, which another program may keep closed: an OBS that is started before would send to nowhere. */
import { sleep } from '#platform/os/sleep.ts';
import { SOURCE_A } from '#shared/ingest/local-ingest.ts';
import type { StreamingProxy } from '../media-link/index.ts';

const LIMIT_MS = 10_000;
/** The media process may have died, or stand still. */
const ANSWER_MS = 1000;
const LOOK_EVERY_MS = 250;

/** False when it has stayed closed. */
export function createIngestWait(streaming: Pick<StreamingProxy, 'isArriving'>) {
  const isOpen = () =>
    streaming.isArriving(SOURCE_A).then(
      (isArriving) => isArriving !== null,
      () => false,
    );
  return async (until: AbortSignal): Promise<boolean> => {
    const end = performance.now() + LIMIT_MS;
    while (!(await Promise.race([isOpen(), sleep(ANSWER_MS, until)]))) {
      if (until.aborted || performance.now() >= end) return false;
      await sleep(LOOK_EVERY_MS, until);
    }
    return true;
  };
}

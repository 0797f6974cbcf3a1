/** Waits for the local ingest, which another program may keep closed: an OBS that is started before would send to nowhere. */
import { sleep } from '#platform/os/sleep.ts';
import { SOURCE_A } from '#shared/ingest/local-ingest.ts';
import type { StreamingProxy } from '../media-link/index.ts';

const LIMIT_MS = 10_000;
/** The media process may have died, or stand still. */
const ANSWER_MS = 1000;
const LOOK_EVERY_MS = 250;

/** False when it stays closed. */
export function createIngestWait(streaming: Pick<StreamingProxy, 'isArriving' | 'start'>) {
  const isOpen = () =>
    streaming.isArriving(SOURCE_A).then(
      (isArriving) => isArriving !== null,
      () => false,
    );
  /** The app tries that for a minute after its start, and then no more. */
  const open = () =>
    streaming.start().then(
      ({ ok }) => ok,
      () => false,
    );
  return async (until: AbortSignal): Promise<boolean> => {
    const isSoon = async (answer: Promise<boolean>) => (await Promise.race([answer, sleep(ANSWER_MS, until)])) === true;
    const end = performance.now() + LIMIT_MS;
    while (!(await isSoon(isOpen()))) {
      if (until.aborted) return false;
      if (performance.now() >= end) return isSoon(open());
      await sleep(LOOK_EVERY_MS, until);
    }
    return true;
  };
}

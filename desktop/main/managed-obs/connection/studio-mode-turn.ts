/**
 * Holds back all other requests while OBS switches its "studio mode" on or off, because OBS crashes if the app asks for
 * its scenes at that moment.
 */
import { sleep } from '#platform/os/sleep.ts';
import type { ObsClient } from './obs-client.ts';

/**
 * Before the app switches OBS's studio mode, it waits until OBS has answered all earlier requests, but not longer than
 * this limit. After the limit, the app switches the mode without these answers.
 */
const WAIT_MS = 2000;

type Request = ObsClient['request'];

export function withStudioModeAlone(request: Request): Request {
  /** The requests that OBS has yet to answer. */
  const open = new Set<Promise<unknown>>();
  /** The promise that settles once OBS has changed its studio mode. */
  let change: Promise<unknown> | undefined;

  const ask: Request = (...question) => {
    const answer = request(...question);
    const settled: Promise<unknown> = answer.catch(() => undefined).finally(() => open.delete(settled));
    open.add(settled);
    return answer;
  };

  return (type, data) => {
    if (type !== 'SetStudioModeEnabled') return change ? change.then(() => ask(type, data)) : ask(type, data);
    const isQuiet = Promise.race([Promise.all([...open, change]), sleep(WAIT_MS)]);
    const answer = isQuiet.then(() => ask(type, data));
    const changed = answer
      // Requests that wait for the change are sent even if OBS refuses to change its studio mode.
      .catch(() => undefined)
      .then(() => {
        if (change === changed) change = undefined;
      });
    change = changed;
    return answer;
  };
}

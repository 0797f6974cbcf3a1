/** Sends OBS no other request while it changes its studio mode: it crashes if it's asked for its scenes then. */
import { sleep } from '#platform/os/sleep.ts';
import type { ObsClient } from './obs-client.ts';

/** The longest wait for the answers to other requests. If an answer takes longer, OBS hangs. */
const WAIT_MS = 2000;

type Request = ObsClient['request'];

export function withStudioModeAlone(request: Request): Request {
  /** Requests that OBS has yet to answer. */
  const open = new Set<Promise<unknown>>();
  /** Settles once OBS has changed its studio mode. */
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
      .catch(() => undefined) // The caller hears of the failure.
      .then(() => {
        if (change === changed) change = undefined;
      });
    change = changed;
    return answer;
  };
}

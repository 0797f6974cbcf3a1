/**
 * The service's answers about destinations. When it is slow or out of reach its last ones serve, so that its troubles
 * don't reach the broadcast.
 */
import { isDeepStrictEqual } from 'node:util';
import { sleep } from '#platform/os/sleep.ts';
import type { HostCalls, Remote } from '#protocol/engine-methods.ts';

const PATIENCE_MS = 2000;

export type DestinationCalls = Pick<Remote<HostCalls>, 'fetchKeys' | 'lastKeys'>;
/** Undefined when the service has never answered this question. */
export type AskService = DestinationCalls['fetchKeys'];

export interface DestinationAnswers {
  /** For the questions of one start: once one has waited in vain, the others don't wait any more. */
  readonly askAnew: () => AskService;
  /** Asks only for what has never been answered. */
  readonly recall: AskService;
}

/** `onNews`: an answer came late, and differs from what served in its place. */
export function createDestinationAnswers(
  { fetchKeys, lastKeys }: DestinationCalls,
  onNews: () => void,
): DestinationAnswers {
  const askAnew = (): AskService => {
    let patienceMs = PATIENCE_MS;
    return async (idOrList) => {
      const answer = fetchKeys(idOrList).catch(() => undefined);
      const isSoon = await Promise.race([answer.then(() => true), sleep(patienceMs).then(() => false)]);
      const soon = isSoon ? await answer : undefined;
      if (soon !== undefined) return soon;
      const last = await lastKeys(idOrList);
      if (isSoon) return last;
      patienceMs = 0;
      void answer.then((late) => {
        if (late !== undefined && !isDeepStrictEqual(late, last)) onNews();
      });
      return last;
    };
  };
  return {
    askAnew,
    async recall(idOrList) {
      const last = await lastKeys(idOrList);
      return last === undefined ? askAnew()(idOrList) : last;
    },
  };
}

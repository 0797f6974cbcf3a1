/**
 * Asks the service about destinations. While the service is slow or out of reach, its last answers are used, so that
 * the broadcast goes on.
 */
import { isDeepStrictEqual } from 'node:util';
import { sleep } from '#platform/os/sleep.ts';
import type { HostCalls, Remote } from '#protocol/engine-methods.ts';
import { retryDelayMs } from './retry-delay.ts';

const PATIENCE_MS = 2000;

export type DestinationCalls = Pick<Remote<HostCalls>, 'fetchKeys' | 'lastKeys'>;
/** Undefined when the service has never answered this question. */
export type AskService = DestinationCalls['fetchKeys'];

export interface DestinationAnswers {
  /**
   * Asks the questions of one start. Once the service was too slow for one question, no other question waits for it.
   */
  readonly askAnew: () => AskService;
  /** Answers with the service's last answer, and asks only if there is none. */
  readonly recall: AskService;
  /** Asks in advance for every destination and its key, until all are known or `isWanted` answers false. */
  readonly learn: (isWanted: () => boolean) => Promise<void>;
}

/** `onNews` is called when a slow answer has arrived and differs from the old answer that was used in the meantime. */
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
    async learn(isWanted) {
      const ask: AskService = (idOrList) => fetchKeys(idOrList).catch(() => undefined);
      for (let tries = 0; isWanted(); tries += 1) {
        const list = await ask('__list__');
        if (Array.isArray(list)) {
          const keys = await Promise.all(list.filter(({ isEnabled }) => isEnabled === true).map(({ id }) => ask(id)));
          if (!keys.includes(undefined)) return;
        }
        await sleep(retryDelayMs(tries));
      }
    },
  };
}

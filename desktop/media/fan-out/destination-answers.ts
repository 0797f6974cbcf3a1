/** The streamer's destinations and their keys. If the service is slow or silent, its last answers are used. */
import { isDeepStrictEqual } from 'node:util';
import { sleep } from '#platform/os/sleep.ts';
import type { HostCalls, Remote } from '#protocol/engine-methods.ts';
import { createNews } from '#shared/news.ts';
import { retryDelayMs } from './retry-delay.ts';

const PATIENCE_MS = 2000;

export type DestinationCalls = Pick<Remote<HostCalls>, 'fetchKeys' | 'lastKeys'>;
/** Asks for the list of destinations, or for the key of one destination. Undefined if there is no answer. */
export type AskService = DestinationCalls['fetchKeys'];

export interface DestinationAnswers {
  /** Once the service was too slow for one question, all further questions get the last known answers at once. */
  readonly askAnew: () => AskService;
  /** Returns the service's last answer, and asks the service only if there is none. */
  readonly recall: AskService;
  /** Asks in advance, until everything is known or `isWanted` returns false. */
  readonly learn: (isWanted: () => boolean) => Promise<void>;
}

interface Listener {
  /** Called when a late answer of the service differs from the old answer that was used in the meantime. */
  readonly onNews: () => void;
  /** Called when the service answers again. */
  readonly onServiceBack: () => void;
}

export function createDestinationAnswers(
  { fetchKeys, lastKeys }: DestinationCalls,
  { onNews, onServiceBack }: Listener,
): DestinationAnswers {
  const isChange = createNews(true);
  const askAnew = (): AskService => {
    let patienceMs = PATIENCE_MS;
    return async (idOrList) => {
      const answer = fetchKeys(idOrList).catch(() => undefined);
      void answer.then((given) => {
        // A missing key may be the trouble of a single destination.
        if (idOrList === '__list__' && isChange(given !== undefined) && given !== undefined) onServiceBack();
      });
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

/**
 * Reads the streamer's destinations and their stream keys from the service. The last answers are remembered, since a
 * broadcast must not end because the service is in trouble.
 */
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import type { HostCalls, Implemented } from '#protocol/engine-methods.ts';
import { isRecord } from '#shared/outside-data.ts';
import { parseDestinationKey, parseDestinations, type DestinationAnswer } from '#shared/streaming/destination.ts';
import { isRefusal } from '../app/backend-client.ts';

export interface DestinationCalls extends Implemented<Pick<HostCalls, 'fetchKeys' | 'lastKeys'>> {
  /** For another account, the app must stop sending to the previous account's platforms. */
  readonly forgetDestinations: () => void;
}

export function createDestinationCalls(apiFetch: ApiFetch): DestinationCalls {
  /** By the id of the destination, or `__list__` for the list of all. A later request has a higher `turn`. */
  const last = new Map<string | number, { readonly answer: DestinationAnswer; readonly turn: number }>();
  let latestTurn = 0;
  let forgottenTurn = 0;

  return {
    async fetchKeys(idOrList) {
      const turn = ++latestTurn;
      const path = idOrList === '__list__' ? '' : `/${encodeURIComponent(idOrList)}/key`;
      const answer = readAnswer(await apiFetch(`/api/streaming/destinations${path}`), idOrList === '__list__');
      if (answer === undefined || turn <= forgottenTurn) return answer;
      const known = last.get(idOrList);
      // The service may have answered a later request sooner.
      if (known && known.turn > turn) return known.answer;
      last.set(idOrList, { answer, turn });
      return answer;
    },
    lastKeys: (idOrList) => last.get(idOrList)?.answer,
    forgetDestinations() {
      last.clear();
      forgottenTurn = latestTurn;
    },
  };
}

/**
 * Null if the service has refused the request. Undefined if the service is in trouble, or if a hotel's login page has
 * answered in its place.
 */
function readAnswer(answer: ApiResult, isList: boolean): DestinationAnswer | undefined {
  if (isRefusal(answer)) return null;
  const { ok, data } = answer;
  if (!ok || !isRecord(data)) return undefined;
  return isList ? parseDestinations(data.destinations) : parseDestinationKey(data);
}

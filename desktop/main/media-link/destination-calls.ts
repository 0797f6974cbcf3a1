/**
 * Reads the streamer's destinations and their keys from the service, and remembers its last answers for as long as the
 * app runs: a broadcast must not end because the service is in trouble.
 */
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import type { HostCalls, Implemented } from '#protocol/engine-methods.ts';
import { isRecord } from '#shared/outside-data.ts';
import { parseDestinationKey, parseDestinations, type DestinationAnswer } from '#shared/streaming/destination.ts';
import { isRefusal } from '../app/backend-client.ts';

export interface DestinationCalls extends Implemented<Pick<HostCalls, 'fetchKeys' | 'lastKeys'>> {
  /** Call when another account is signed in: it must never send to the platforms of the last account. */
  readonly forgetDestinations: () => void;
}

export function createDestinationCalls(apiFetch: ApiFetch): DestinationCalls {
  /** The service's last list of destinations, and its last answer about each key. `turn` numbers the requests. */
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
      // A later request may have been answered sooner.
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

/** Undefined if the service is in trouble, or if a hotel's login page has answered instead of it. */
function readAnswer(answer: ApiResult, isList: boolean): DestinationAnswer | undefined {
  if (isRefusal(answer)) return null;
  const { ok, data } = answer;
  if (!ok || !isRecord(data)) return undefined;
  return isList ? parseDestinations(data.destinations) : parseDestinationKey(data);
}

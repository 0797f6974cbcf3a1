/**
 * Remembers the service's last answers, so that the studio and a broadcast on this PC go on while the service is in
 * trouble.
 */
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { isRecord } from '#shared/outside-data.ts';
import { isRefusal } from './backend-client.ts';

/** How long the app waits for an answer of the service before it uses the last known answer. */
const LIMIT_MS = 2000;

export interface LastAnswers {
  readonly apiFetch: ApiFetch;
  /**
   * Drops all remembered answers. Call this function when this PC begins to work for another account, since that
   * account must not get the previous account's answers.
   */
  readonly forget: () => void;
}

/**
 * Makes a function that sends requests to the service. If a request that reads one of `paths` gets no answer, the
 * function returns the last known answer.
 */
export function createLastAnswers(apiFetch: ApiFetch, paths: readonly string[]): LastAnswers {
  let last = new Map<string, ApiResult>();
  const read = async (path: string): Promise<ApiResult> => {
    const mine = last;
    const askedAt = performance.now();
    const reading = apiFetch(path).then((answer) => {
      if (isAnswer(answer)) mine.set(path, { ...answer, askedAt });
      return answer;
    });
    const known = mine.get(path);
    if (!known) return reading;
    const answer = await Promise.race([reading, sleep(LIMIT_MS)]);
    if (answer && (isAnswer(answer) || isRefusal(answer))) return answer;
    console.warn(`[backend] no answer from ${path}: using the last known answer`);
    return known;
  };
  return {
    apiFetch: (path, request) => (request || !paths.includes(path) ? apiFetch(path, request) : read(path)),
    forget: () => void (last = new Map()),
  };
}

/**
 * Returns true for a real answer of the service. In a hotel, the network's login page may answer instead, and it is no
 * JSON object.
 */
const isAnswer = ({ ok, data }: ApiResult) => ok && isRecord(data);

/**
 * Remembers the service's last answers until the app ends, so that the studio and a broadcast on this PC go on while
 * the service is in trouble.
 */
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { isRecord } from '#shared/outside-data.ts';
import { isRefusal } from './backend-client.ts';

/** After this time without a new answer, the last known answer is used. */
const LIMIT_MS = 2000;

export interface LastAnswers {
  readonly apiFetch: ApiFetch;
  /** Call when another account is signed in: it must not get the answers for the last account. */
  readonly forget: () => void;
}

/**
 * While the service gives no answer for one of `paths`, a read of it gets the last known answer. All other requests are
 * passed on unchanged.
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

/** A hotel's login page may answer instead of the service; its answer is no record. */
const isAnswer = ({ ok, data }: ApiResult) => ok && isRecord(data);

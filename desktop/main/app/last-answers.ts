/**
 * Keeps what the service has said last, for as long as the app runs: what runs on this PC must not stop because the service
 * is in trouble.
 */
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { isRecord } from '#shared/outside-data.ts';
import { isRefusal } from './backend-client.ts';

/** Nobody waits longer for a service whose last answer is known. */
const LIMIT_MS = 2000;

export interface LastAnswers {
  readonly apiFetch: ApiFetch;
  /** Another account is signed in, which must not get the answers for the last one. */
  readonly forget: () => void;
}

/** For readings of these paths the last answer stands in when the service has none. Everything else is just passed on. */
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
    console.warn(`[backend] no answer from ${path}: its last one serves`);
    return known;
  };
  return {
    apiFetch: (path, request) => (request || !paths.includes(path) ? apiFetch(path, request) : read(path)),
    forget: () => void (last = new Map()),
  };
}

/** What may answer on the way, in the service's place, has no record to tell. */
const isAnswer = ({ ok, data }: ApiResult) => ok && isRecord(data);

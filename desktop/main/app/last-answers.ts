/** Remembers the service's last answers, so that the studio and a broadcast go on while the service is in trouble. */
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { isRecord } from '#shared/outside-data.ts';
import { isRefusal } from './backend-client.ts';

/** After this time without an answer, the last known answer counts. */
const LIMIT_MS = 2000;

export interface LastAnswers {
  readonly apiFetch: ApiFetch;
  /** For another account, which must not get the previous account's answers. */
  readonly forget: () => void;
}

/** Only requests that read one of `paths` can get the last known answer. */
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

/** In a hotel, the network's login page may answer in place of the service, and it is no JSON object. */
const isAnswer = ({ ok, data }: ApiResult) => ok && isRecord(data);

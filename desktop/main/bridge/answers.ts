/** Answers that tell a page why the app hasn't done what the page asked. */
import type { Refusal } from '#protocol/result.ts';
import { errorText } from '#shared/error-text.ts';

export function refusal(error: string): Refusal {
  return { ok: false, error };
}

/** If the function throws an error, the page gets the error as its answer. */
export function answering<Args extends unknown[], Answer>(handler: (...args: Args) => Answer | Promise<Answer>) {
  return async (...args: Args): Promise<Answer | Refusal> => {
    try {
      return await handler(...args);
    } catch (error) {
      return refusal(errorText(error));
    }
  };
}

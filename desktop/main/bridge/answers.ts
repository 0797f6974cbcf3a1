/** How handlers tell a page that something was not done. */
import type { Refusal } from '#protocol/result.ts';
import { errorText } from '#shared/error-text.ts';

export function refusal(error: string): Refusal {
  return { ok: false, error };
}

/** Makes a handler answer with its failures instead of throwing them. */
export function answering<Args extends unknown[], Answer>(handler: (...args: Args) => Answer | Promise<Answer>) {
  return async (...args: Args): Promise<Answer | Refusal> => {
    try {
      return await handler(...args);
    } catch (error) {
      return refusal(errorText(error));
    }
  };
}

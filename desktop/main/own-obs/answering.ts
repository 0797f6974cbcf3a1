/** Makes a handler of the page bridge answer its failures, where it would throw them. */
import { errorText } from '#shared/error-text.ts';

export function answering<Args extends unknown[], Answer>(handler: (...args: Args) => Answer | Promise<Answer>) {
  return async (...args: Args): Promise<Answer | { ok: false; error: string }> => {
    try {
      return await handler(...args);
    } catch (error) {
      return { ok: false, error: errorText(error) };
    }
  };
}

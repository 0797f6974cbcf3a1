/** Sends the app's requests to the service, with the sign-in cookie of its windows. A failure never throws. */
import type { ShellSession } from '#platform/shell/shell.ts';
import { isInTrouble } from '#platform/shell/web-request.ts';
import { withoutTrailingSlash } from '#platform/os/config.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { errorText } from '#shared/error-text.ts';
import { parseJson } from '#shared/outside-data.ts';

/** Without this limit, requests would pile up if the service accepted them and never answered. */
const IDLE_LIMIT_MS = 30_000;

export function createApiFetch(apiBaseUrl: string, request: ShellSession['request']): ApiFetch {
  const base = withoutTrailingSlash(apiBaseUrl);
  return async (path, options = {}) => {
    const hasBody = 'body' in options;
    try {
      const { status, body } = await request(base + path, {
        method: options.method ?? 'GET',
        headers: { ...(hasBody && { 'Content-Type': 'application/json' }), Accept: 'application/json' },
        ...(hasBody && { body: JSON.stringify(options.body) ?? 'null' }),
        idleLimitMs: IDLE_LIMIT_MS,
      });
      // An error page or an empty body holds no JSON, so only its status counts.
      return { ok: status >= 200 && status <= 299, status, data: parseJson(body) ?? null };
    } catch (error) {
      return { ok: false, status: 0, data: { error: errorText(error) } };
    }
  };
}

/** An error because the service itself is in trouble is no refusal. */
export const isRefusal = ({ status }: ApiResult): boolean => status >= 400 && !isInTrouble(status);

/** Whether the service itself works, even if it has refused the request. */
export const hasAnswered = ({ status }: ApiResult): boolean => status > 0 && !isInTrouble(status);
